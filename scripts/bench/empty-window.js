// The least that can be seen: one window, nothing in it.
const { app, BrowserWindow } = require('electron')

app.whenReady().then(() => new BrowserWindow({ width: 800, height: 600 }).loadFile(`${__dirname}/empty-window.html`))
