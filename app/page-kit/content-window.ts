// Imported by pages that are made for a window of their own but also appear in a frame of the main window.
// Only in their own window do they scroll as a whole (content-window.css); a frame's host does that for them.
if (window.parent === window) document.documentElement.dataset.windowSurface = 'standalone'
