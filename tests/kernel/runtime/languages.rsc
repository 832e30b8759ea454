language german
strings { 900, "^*Neu" }
accelerators 900 { "N", 7 }

language french
strings { 900, "Nouveau" }
accelerators 900 { "N", 12 }
