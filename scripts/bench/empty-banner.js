// The least that a broadcast could take, or a question: a window of its size, opened when told to, with nothing in it.
const { app, BrowserWindow } = require('electron')

const open = (options) =>
  new BrowserWindow({ x: 0, y: 0, width: 1920, frame: false, alwaysOnTop: true, ...options }).loadFile(`${__dirname}/empty-window.html`)

app.on('window-all-closed', () => {})
app.whenReady().then(() =>
  process.on('message', (said) => {
    if (said === 'open') open({ height: 150, transparent: true })
    if (said === 'open over the whole screen') open({ height: 1080, fullscreen: true })
    if (said === 'close') for (const window of BrowserWindow.getAllWindows()) window.destroy()
  }),
)
