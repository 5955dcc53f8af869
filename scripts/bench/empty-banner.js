// The least that a broadcast could take, or a question: a window of its size, opened when told to, with nothing in it.
const { app, BrowserWindow } = require('electron')

function open(options) {
  const window = new BrowserWindow({ x: 0, y: 0, width: 1920, frame: false, alwaysOnTop: true, ...options })
  window.loadFile(`${__dirname}/empty-window.html`)
  // What fills the screen comes when it is drawn: until then the class would look at nothing.
  window.once('ready-to-show', () => window.show())
}

app.on('window-all-closed', () => {})
app.whenReady().then(() =>
  process.on('message', (said) => {
    if (said === 'open') open({ height: 150, transparent: true, resizable: false })
    if (said === 'open over the whole screen') open({ height: 1080, fullscreen: true, show: false })
    if (said === 'close') for (const window of BrowserWindow.getAllWindows()) window.destroy()
  }),
)
