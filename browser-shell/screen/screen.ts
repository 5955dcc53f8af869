import { clearDialogs } from './dialogs'
import { keepConnected, tell } from './line'
import { relay, removeAll } from './pages'
import { clearTaskbar } from './taskbar'

window.classroomScreen = relay

const away = document.getElementById('away') as HTMLElement
const say = (text: string) => {
  removeAll()
  clearDialogs()
  clearTaskbar()
  away.textContent = text
  away.hidden = text === ''
}

keepConnected({
  arrived() {
    say('')
    tell('hello', innerWidth, innerHeight)
  },
  left: () => say('客户端未运行'),
  replaced: () => say('教室屏幕已在另一个页面打开，刷新本页可以移回这里'),
})
addEventListener('resize', () => tell('viewport', innerWidth, innerHeight))
