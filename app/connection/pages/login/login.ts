import { ask, listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { showError } from '../../../page-kit/error-line'
import { drawIcons } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { createCarousel } from './carousel'
import { versionBadge } from './login-state'
import { createPassPhrasePanel } from './pass-phrase'
import { createPreferences } from './preferences'
import { createQrPanel } from './qr-login'

takeNoPress()
drawIcons()

const preferences = createPreferences()
const qr = createQrPanel(preferences)
const passPhrase = createPassPhrasePanel({
  preferences,
  showError: (text) => showError(element('error'), text),
  active: () => !element('pass-phrase-panel').hidden,
})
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

listen('login-response', (response) => {
  if (response.success) return
  qr.refuse(response.message)
  passPhrase.giveButtonBack()
  showError(element('error'), response.message)
})

ask('get-app-branding')
  .then(({ version, displayName, websiteUrl }) => {
    const badge = versionBadge(version)
    element('version').textContent = badge
    element('version').title = `${displayName || 'Tavrel'} ${badge}`
    element('website').hidden = !websiteUrl
    // The policies stand on the school's web site too. Without one they are no links.
    for (const link of document.querySelectorAll<HTMLAnchorElement>('#website, #agreement a')) {
      if (websiteUrl) link.href = websiteUrl
      else link.removeAttribute('href')
    }
  })
  .catch((error) => console.warn('[login] The version could not be read:', error))

function showMethod(method: 'pass-phrase' | 'qr') {
  for (const name of ['pass-phrase', 'qr']) {
    element(`${name}-tab`).ariaSelected = String(name === method)
    element(`${name}-panel`).hidden = name !== method
  }
}
