import type { Programs } from './answers'

const voices = ['Huihui', 'Kangkang'].map((name, index) =>
  JSON.stringify({ Name: `Microsoft ${name}`, Gender: index ? 'Male' : 'Female', Culture: 'zh-CN' }),
)

/** Windows' own voices, which nobody hears here. */
export const speechPrograms = (): Programs => ({
  'powershell.exe'({ script }) {
    if (script.includes('GetInstalledVoices()') && !script.includes('.Speak(')) return voices.join('|')
    return /Add-Type -ErrorAction|\.Speak\(|sapisvr/.test(script) ? '' : undefined
  },
})
