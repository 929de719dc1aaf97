; Vantelo.exe: starts the version that "current" names, without a console window.
Unicode true
Target amd64-unicode
Name "Vantelo"
OutFile "${OUTPUT}"
Icon "${ICON}"
RequestExecutionLevel user
SilentInstall silent
!include "FileFunc.nsh"
!include "TextFunc.nsh"

Section
  FileOpen $0 "$EXEDIR\current" r
  FileRead $0 $1
  FileClose $0
  ${TrimNewLines} "$1" $1
  ${GetParameters} $2
  System::Call 'kernel32::SetEnvironmentVariable(t "VANTELO_LAUNCHER", t "$EXEPATH")'
  SetOutPath "$EXEDIR"
  ExecShell "open" "$EXEDIR\versions\$1\node.exe" '"$EXEDIR\versions\$1\desktop\dist\installed.js" $2' SW_HIDE
SectionEnd
