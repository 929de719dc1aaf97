; Installs for one user, who can then update it without an administrator. Projects are kept elsewhere, and stay.
Unicode true
Target amd64-unicode
Name "Vantelo"
OutFile "${OUTPUT}"
Icon "${ICON}"
UninstallIcon "${ICON}"
RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\Vantelo"
SetCompressor /SOLID lzma
!include "LogicLib.nsh"

!define ENTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\Vantelo"

Page directory
Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

Section
  SetOutPath "$INSTDIR\versions"
  File /r "${SOURCE}/versions/*"
  SetOutPath "$INSTDIR"
  File "${LAUNCHER}"
  ; Last, for from here on this version is the one that starts.
  File "${SOURCE}/current"
  WriteUninstaller "$INSTDIR\Uninstall.exe"
  CreateShortcut "$SMPROGRAMS\Vantelo.lnk" "$INSTDIR\Vantelo.exe"
  WriteRegStr HKCU "${ENTRY}" "DisplayName" "Vantelo"
  WriteRegStr HKCU "${ENTRY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${ENTRY}" "DisplayIcon" "$INSTDIR\Vantelo.exe"
  WriteRegStr HKCU "${ENTRY}" "UninstallString" '"$INSTDIR\Uninstall.exe"'
SectionEnd

; Windows keeps the program that runs, and removing the rest would take what it still needs to save somebody's work.
Function un.waitForEnd
  FindFirst $0 $1 "$INSTDIR\versions\*"
  ${DoUntil} $1 == ""
    ${If} ${FileExists} "$INSTDIR\versions\$1\node.exe"
      again:
      ClearErrors
      FileOpen $2 "$INSTDIR\versions\$1\node.exe" a
      ${If} ${Errors}
        MessageBox MB_RETRYCANCEL "Vantelo is still running. Close it, then try again." /SD IDCANCEL IDRETRY again
        Abort
      ${EndIf}
      FileClose $2
    ${EndIf}
    FindNext $0 $1
  ${Loop}
  FindClose $0
FunctionEnd

Section "Uninstall"
  Call un.waitForEnd
  Delete "$SMPROGRAMS\Vantelo.lnk"
  ; Only what was installed, for the folder may hold something else.
  RMDir /r "$INSTDIR\versions"
  Delete "$INSTDIR\current"
  Delete "$INSTDIR\Vantelo.exe"
  Delete "$INSTDIR\Uninstall.exe"
  RMDir "$INSTDIR"
  DeleteRegKey HKCU "${ENTRY}"
  ; The application itself has put it there, to open its links.
  DeleteRegKey HKCU "Software\Classes\vantelo"
SectionEnd
