# What ./run and ./check have in common: packages, and building what is out of date. Sourced by both.

build_packages=(
    cmake ninja-build g++ pkg-config
    libsqlite3-dev zlib1g-dev libpng-dev libjpeg-dev libicu-dev
    libavcodec-dev libavformat-dev libavutil-dev libswscale-dev libswresample-dev
    libcairo2-dev librsvg2-dev libfontconfig-dev libpango1.0-dev libglib2.0-dev libpixman-1-dev libsdl2-dev libx11-dev libxext-dev
    libxi-dev libxrandr-dev libsm-dev libcanberra-dev libcanberra-pulse sound-theme-freedesktop shared-mime-info xdg-utils
    fonts-inter fonts-jetbrains-mono
    dpkg-dev file
)
test_packages=(
    libgtest-dev libgmock-dev libbenchmark-dev libxdamage-dev
    ffmpeg dbus xvfb xauth xdotool openbox xclip x11-utils imagemagick desktop-file-utils appstream
)

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# Installs the packages of a preset that are missing. Where that can't be done it names them and goes on.
install_packages() {
    local preset=$1 installed missing=() package administrator=()
    shift
    if ! command -v apt-get > /dev/null; then
        [ -f "$root/build/$preset/build.ninja" ] || echo "Needed, under the names of Debian's packages: $*"
        return
    fi
    installed=$(dpkg-query -W -f '${db:Status-Status} ${Package}\n' "$@" 2> /dev/null || true)
    for package in "$@"; do
        grep -qxF "installed $package" <<< "$installed" || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0

    if [ "$(id -u)" -ne 0 ]; then administrator=(sudo); fi
    echo "Installing ${missing[*]}"
    # A source of packages that is out of order leaves the others.
    "${administrator[@]}" env DEBIAN_FRONTEND=noninteractive sh -c \
        'apt-get -q update; apt-get -q install -y --no-install-recommends "$@"' sh "${missing[@]}" ||
        echo "Some are still missing. An administrator installs them with: apt-get install ${missing[*]}"
}

# As many as there are processors, but with a gigabyte of memory for each.
parallel_jobs() {
    local processors kilobytes limit
    processors=$(nproc)
    kilobytes=$(awk '/^MemAvailable:/ { print $2 }' /proc/meminfo)
    limit=$(cat /sys/fs/cgroup/memory.max 2> /dev/null || true)
    if [[ $limit =~ ^[0-9]+$ ]] && [ $((limit / 1024)) -lt "$kilobytes" ]; then kilobytes=$((limit / 1024)); fi
    local jobs=$((kilobytes / 1048576))
    if [ "$jobs" -gt "$processors" ]; then jobs=$processors; fi
    if [ "$jobs" -lt 1 ]; then jobs=1; fi
    echo "$jobs"
}

# Builds a preset. Says nothing when everything is up to date.
build() {
    (
        cd "$root"
        # An update brings files as old as its packages: a build that misses its libraries since would stay as it is.
        if [[ $(ldd "build/$1/bin/libtarvexplatform.so" 2> /dev/null) == *'not found'* ]]; then rm -r "build/$1"; fi
        # A build knows its project by the folder's name: it begins anew where that has been moved or copied.
        built=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "build/$1/CMakeCache.txt" 2> /dev/null || true)
        [ "$built" -ef . ] && [ -f "build/$1/build.ninja" ] || cmake --fresh --preset "$1"
        cmake --build "build/$1" --parallel "$(parallel_jobs)" |
            { grep --line-buffered -v -e '^ninja: no work to do' -e 'Re-checking globbed directories' || true; }
    )
}
