import { everySecond } from '../../../page-kit/every-second'

const write = (id: string, text: string) => {
  const element = document.getElementById(id)
  if (element) element.textContent = text
}

console.log('wallpaper-test renderer loaded')
everySecond(() => {
  const now = new Date()
  const time = now.toLocaleTimeString('zh-CN', { hour12: false })
  write('time', time)
  write('date', now.toLocaleDateString('zh-CN'))
  write('footer', `Wallpaper test active at ${time}. If you can see this full page under desktop icons, the desktop-bottom attach works.`)
})
