// Imported by the pages of tools. The main window shows a tool in a frame below the tool's title,
// so the page leaves out its own: what is marked `.own-heading` (base.css).
document.documentElement.classList.toggle('framed', window.parent !== window)
