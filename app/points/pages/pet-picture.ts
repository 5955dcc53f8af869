import { html, nothing, type SVGTemplateResult, svg } from 'lit-html'

/** A pet as the client draws it: an animal of its kind that gets larger and finer with each stage. */
interface Look {
  fur: string
  /** Inside of ears, tail and feet. */
  dark: string
  belly: string
  ear: SVGTemplateResult
  /** Instead of the nose and the mouth that most have. */
  mouth?: SVGTemplateResult
  /** Around the eyes. */
  mask?: SVGTemplateResult
}

// Drawn for the left side; the right one is its mirror image.
const pointedEar = svg`<path class="fur" d="M33 42 30 13q0-4 4-2l22 14z"/><path class="dark" d="m37 33-2-14 12 8z"/>`
const longEar = svg`<path class="fur" d="M38 34C28 12 32-2 40 0s13 16 13 30z"/><path class="dark" d="M42 27C36 14 38 6 41 7s7 9 7 19z"/>`
const roundEar = svg`<circle class="fur" cx="36" cy="25" r="12"/><circle class="dark" cx="36" cy="25" r="7"/>`
const hangingEar = svg`<path class="dark" d="M40 24c-16-4-21 10-19 26 1 9 11 9 13 1z"/>`
const horn = svg`<path class="dark" d="M40 26C34 20 34 12 37 8c3 6 9 8 14 13z"/><path class="fur" d="M30 50 16 42l6 14-4 8 12-2z"/>`
const feather = svg`<path class="dark" d="M60 24c-8-2-12-9-10-15 4 1 7 4 8 7 0-5 1-9 2-11z"/>`

const beak = svg`<path fill="#f2923c" d="m52 57 8-4 8 4-8 8z"/>`
const patch = svg`<ellipse class="dark" cx="47" cy="49" rx="9" ry="10" transform="rotate(20 47 49)"/>`
const cheek = svg`<path class="belly" d="M28 52c10-2 22 4 32 16-12 10-30 2-32-16z"/>`

const LOOKS = new Map<string, Look>(
  Object.entries({
    cat: { fur: '#f5b467', dark: '#e2883b', belly: '#fff0da', ear: pointedEar },
    dog: { fur: '#e9c79b', dark: '#a8713f', belly: '#fff6e9', ear: hangingEar },
    rabbit: { fur: '#f1e4ec', dark: '#f0b3c6', belly: '#ffffff', ear: longEar },
    panda: { fur: '#fbfbf8', dark: '#3d4743', belly: '#ffffff', ear: svg`<circle class="dark" cx="36" cy="25" r="11"/>`, mask: patch },
    fox: { fur: '#ee8550', dark: '#7a3f28', belly: '#fff3e6', ear: pointedEar, mask: cheek },
    chick: { fur: '#ffdc5e', dark: '#f3b233', belly: '#fff2b8', ear: feather, mouth: beak },
    bear: { fur: '#bd8a62', dark: '#8d5f3f', belly: '#f0d9bf', ear: roundEar },
    dragon: { fur: '#86cfa8', dark: '#3f9c78', belly: '#e6f7d2', ear: horn },
  }),
)

const both = (part: SVGTemplateResult) => svg`<g>${part}</g><g transform="matrix(-1 0 0 1 120 0)">${part}</g>`

const eye = svg`<ellipse cx="48" cy="50" rx="4" ry="5" fill="#22302b"/><circle cx="49.5" cy="48" r="1.5" fill="#fff"/>`
const blush = svg`<ellipse cx="38" cy="60" rx="5" ry="3" fill="#f58f8f" opacity=".45"/>`
const smile = svg`<path fill="#22302b" d="M57 56h6l-3 4z"/><path fill="none" stroke="#22302b" stroke-width="1.8" stroke-linecap="round" d="M60 60c0 4-6 5-8 2m8-2c0 4 6 5 8 2"/>`

// What the stages bring.
const SHELL = svg`<path fill="#fdf6e3" stroke="#e8dcbb" stroke-width="1.5" d="M27 90l8-7 8 8 8-8 9 8 9-8 8 8 8-8 8 7c1 15-13 25-33 25S26 105 27 90z"/>`
const SCARF = svg`<path fill="#e2574c" d="M36 76c14 8 34 8 48 0l1 8c-14 8-36 8-50 0z"/><path fill="#c9463c" d="m72 84 11-2 3 17-10 2z"/>`
const MEDAL = svg`<circle cx="60" cy="93" r="9" fill="#f6c344" stroke="#dc9f1e" stroke-width="1.5"/><path fill="#fff6d5" d="m60 87 1.9 3.9 4.3.6-3.1 3 .7 4.2-3.8-2-3.8 2 .7-4.2-3.1-3 4.3-.6z"/>`
const CROWN = svg`<path fill="#f6c344" stroke="#dc9f1e" stroke-width="1.5" stroke-linejoin="round" d="m45 25-4-18 11 7 8-11 8 11 11-7-4 18z"/><circle cx="60" cy="18" r="2.5" fill="#e2574c"/>`

/** A kind that the client does not know looks like one that it knows, and always like the same. */
function lookOf(kind: string): Look {
  const known = [...LOOKS.values()]
  const sum = [...kind].reduce((total, letter) => total + (letter.codePointAt(0) ?? 0), 0)
  return LOOKS.get(kind) ?? (known[sum % known.length] as Look)
}

/**
 * The school's picture of a pet, else the client's own; that one stands there too until the school's has come. Fills the
 * width that it is given. Goes with pet-picture.css.
 */
export function petPicture({ kind, stage, picture }: { kind: string; stage: number; picture: string }) {
  const { fur, dark, belly, ear, mouth = smile, mask } = lookOf(kind)
  const size = 0.78 + Math.min(10, Math.max(1, stage)) * 0.022
  const show = ({ target }: Event) => (target as HTMLElement).parentElement?.classList.add('has-picture')
  return html`<span class="pet-picture" style="--fur: ${fur}; --dark: ${dark}; --belly: ${belly}">
    <svg viewBox="0 0 120 120" aria-hidden="true">
      <ellipse cx="60" cy="114" rx="30" ry="4" fill="#16241f" opacity=".1"/>
      <g transform="translate(60 114) scale(${size}) translate(-60 -114)">
        <path class="dark" d="M84 98c14 2 18-8 14-16 8 8 6 24-12 24z"/>
        <ellipse class="fur" cx="60" cy="92" rx="27" ry="22"/>
        <ellipse class="belly" cx="60" cy="96" rx="16" ry="15"/>
        ${both(svg`<ellipse class="dark" cx="47" cy="111" rx="9" ry="5"/>`)}
        ${both(ear)}
        <ellipse class="fur" cx="60" cy="52" rx="34" ry="29"/>
        ${mask ? both(mask) : nothing}${both(eye)}${both(blush)}${mouth}
        ${stage <= 1 ? SHELL : nothing}${stage >= 4 ? SCARF : nothing}${stage >= 7 ? MEDAL : nothing}${stage >= 10 ? CROWN : nothing}
      </g>
    </svg>
    ${picture ? html`<img alt="" src=${picture} @load=${show}>` : nothing}
  </span>`
}
