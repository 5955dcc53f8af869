; What the installer does beside copying the program.

!define STARTUP_LINK "$SMSTARTUP\${APP_PACKAGE_NAME}.lnk"

; The client finds it at its first start, and then makes no entry of its own. An update brings back nothing that somebody
; has removed since.
!macro customInstall
  ${ifNot} ${isUpdated}
  ${andIfNot} ${FileExists} "${STARTUP_LINK}"
    CreateShortCut "${STARTUP_LINK}" "$appExe" "--tvr-unattended-startup"
  ${endIf}
!macroend

; Each installer removes the program of before it, and says then that it is an update.
!macro customUnInstall
  ${ifNot} ${isUpdated}
    Delete "${STARTUP_LINK}"
  ${endIf}
!macroend
