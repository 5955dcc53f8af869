// The least that a broadcast could take: a window of the banner's size, opened when told to, with nothing in it.
const { app, BrowserWindow } = require('electron')

const open = () =>
  new BrowserWindow({ x: 0, y: 0, width: 1920, height: 150, frame: false, transparent: true, alwaysOnTop: true }).loadFile(
    `${__dirname}/empty-window.html`,
  )

app.on('window-all-closed', () => {})
app.whenReady().then(() =>
  process.on('message', (said) => {
    if (said === 'open') open()
    if (said === 'close') for (const window of BrowserWindow.getAllWindows()) window.destroy()
  }),
)
