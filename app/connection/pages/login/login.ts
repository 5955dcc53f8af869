import { ask, listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { createCarousel } from './carousel'
import { versionBadge } from './login-state'
import { createPassPhrasePanel } from './pass-phrase'
import { createPreferences } from './preferences'
import { createQrPanel } from './qr-login'

drawIcons()

const preferences = createPreferences()
const qr = createQrPanel(preferences)
const passPhrase = createPassPhrasePanel({ preferences, showError, active: () => !element('pass-phrase-panel').hidden })
createCarousel()

element('minimize').onclick = () => tell('minimize-window')
element('close').onclick = () => window.close()

element('pass-phrase-tab').onclick = () => {
  showMethod('pass-phrase')
  qr.stopPolling()
}
element('qr-tab').onclick = () => {
  showMethod('qr')
  qr.makeCode()
}

for (const link of document.querySelectorAll<HTMLElement>('#agreement a')) link.onclick = (event) => event.preventDefault()

listen('login-response', (response) => {
  if (response.success) return
  qr.allowChoice()
  passPhrase.giveButtonBack()
  showError(response.message)
})

ask('get-app-branding')
  .then(({ version, displayName, websiteUrl }) => {
    const badge = versionBadge(version)
    element('version').textContent = badge
    element('version').title = `${displayName || 'Tavrel'} ${badge}`
    const website = element('website') as HTMLAnchorElement
    website.href = websiteUrl
    website.hidden = !websiteUrl
  })
  .catch((error) => console.warn('[login] The version could not be read:', error))

function showMethod(method: 'pass-phrase' | 'qr') {
  for (const name of ['pass-phrase', 'qr']) {
    element(`${name}-tab`).ariaSelected = String(name === method)
    element(`${name}-panel`).hidden = name !== method
  }
}

let errorTimer = 0
function showError(message: string) {
  element('error').textContent = message
  element('error').hidden = false
  clearTimeout(errorTimer)
  errorTimer = window.setTimeout(() => {
    element('error').hidden = true
  }, 3000)
}
