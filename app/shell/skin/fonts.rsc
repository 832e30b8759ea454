// Letters of the bold Inter under names of their own, as its licence (SIL Open Font License 1.1) asks for.
language neutral

font 1, "fonts/QvHandle.otf"
font 2, "fonts/QvLogo.otf"
