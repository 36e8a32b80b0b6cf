; The program that a double click starts: it gives the main process a console that nobody sees, which
; the commands of the agent share.
Target amd64-unicode
!include FileFunc.nsh
Name "${NAME}"
OutFile "${OUTPUT}"
Icon "${ICON}"
RequestExecutionLevel user
SilentInstall silent
SetCompress off
VIProductVersion "${VERSION}.0"
VIAddVersionKey ProductName "${NAME}"
VIAddVersionKey FileDescription "${NAME}"
VIAddVersionKey FileVersion "${VERSION}"
VIAddVersionKey LegalCopyright "${NAME}"

Section
  ; Without an installation the application makes its shortcut itself.
  IfFileExists "$EXEDIR\uninstall.exe" installed
  System::Call 'kernel32::SetEnvironmentVariable(t "PORTABLE_EXECUTABLE_FILE", t "$EXEPATH")'
  System::Call 'kernel32::SetEnvironmentVariable(t "PORTABLE_DESKTOP", t "$DESKTOP")'
  installed:
  ReadEnvStr $1 "${TRUST}"
  StrCmp $1 "" 0 chosen
  System::Call 'kernel32::SetEnvironmentVariable(t "${TRUST}", t "1")'
  chosen:
  ${GetParameters} $0
  SetOutPath "$EXEDIR"
  ExecShell "open" "$EXEDIR\${RUNTIME}" '"$EXEDIR\app\${MAIN_PROGRAM}" $0' SW_HIDE
SectionEnd
