import { html, nothing, type SVGTemplateResult, svg } from 'lit-html'
import type { ClassroomMode } from '../../../desktop/shared/classroom-modes'

// The campus that a class reads into being: one scene of 1600 × 900, in which each level brings something new. By night,
// for 自习, the same one lies in moonlight with its windows lit.

interface Part {
  /** The level from which on the part is there. */
  from: number
  /** The last level with this part. After it, something larger takes its place. */
  to?: number
  art?: SVGTemplateResult
  /** What shines by night. */
  light?: SVGTemplateResult
  /** Present where the part is there only by day, or only by night. */
  when?: 'day' | 'night'
}

const range = (count: number) => Array.from({ length: count }, (_, index) => index)
const at = (x: number, y: number, size: number, art: SVGTemplateResult) =>
  svg`<g transform="translate(${x} ${y}) scale(${size})">${art}</g>`

// ---- What grows. Each stands on the point 0, 0. ----

const CROWNS = {
  green: ['#2f9e6d', '#46b57f', '#7bd39c'],
  fresh: ['#6aa83c', '#8cc152', '#b7dd79'],
  pink: ['#e0789a', '#f09bb5', '#fbc8d6'],
} as const

const tree = (crown: keyof typeof CROWNS = 'green') => {
  const [dark, middle, bright] = CROWNS[crown]
  return svg`
    <ellipse cx="6" cy="2" rx="46" ry="9" fill="#1d5b3c" opacity=".22"/>
    <path d="M-7 2q4-34-2-62h16q-4 30 4 62z" fill="#8a5a3b"/>
    <path d="M-1-40q-14-8-18-22M3-44q12-8 16-22" stroke="#8a5a3b" stroke-width="5" stroke-linecap="round" fill="none"/>
    <path d="M-50-78a30 30 0 0 1 14-44 36 36 0 0 1 64-20 34 34 0 0 1 26 54 28 28 0 0 1-38 26 34 34 0 0 1-40 2 26 26 0 0 1-26-18z" fill=${dark}/>
    <path d="M-42-88a26 26 0 0 1 14-36 32 32 0 0 1 54-14 28 28 0 0 1 18 44 34 34 0 0 1-44 14 30 30 0 0 1-42-8z" fill=${middle}/>
    <path d="M-30-106a22 22 0 0 1 18-26 28 28 0 0 1 34-2 30 30 0 0 0-36 12 26 26 0 0 0-16 16z" fill=${bright}/>`
}

const pine = svg`
  <ellipse cx="4" cy="2" rx="30" ry="6" fill="#1d5b3c" opacity=".22"/>
  <path d="M-5 2v-22H5V2z" fill="#7a4f35"/>
  <path d="m0-150 26 50H12l24 42H18l26 44H-44l26-44h-18l24-42h-14z" fill="#23805b"/>
  <path d="m0-150-26 50h14l-24 42h18l-26 44H0z" fill="#2f9a6e"/>`

const bush = svg`<path d="M-40 0a20 20 0 0 1 10-30 26 26 0 0 1 46-6A22 22 0 0 1 42 0z" fill="#3aa873"/><path d="M-28-12a16 16 0 0 1 12-16 20 20 0 0 1 30-2 24 24 0 0 0-24 8 20 20 0 0 0-18 10z" fill="#74cf9b"/>`

const sapling = svg`
  <ellipse cx="0" cy="4" rx="40" ry="10" fill="#c9b79a"/><ellipse cx="0" cy="3" rx="33" ry="7.500" fill="#7a5a3a"/>
  <path d="M0 0c0-16 1-30 0-46" stroke="#5d9a3f" stroke-width="5" stroke-linecap="round" fill="none"/>
  <path d="M0-26c-20 2-28-8-30-20 18-2 28 6 30 20zM0-38c16 0 26-10 26-24-16 0-26 10-26 24z" fill="#79c257"/>
  <path d="M0-46c-10-4-12-14-8-24 10 4 14 14 8 24z" fill="#a6dd7b"/>`

const butterfly = svg`<path d="M0 0c-8-26-34-30-36-14S-18 4 0 0c-14 6-24 20-14 26S0 12 0 0z" fill="#f6a04d"/><path d="M0 0c8-26 34-30 36-14S18 4 0 0c14 6 24 20 14 26S0 12 0 0z" fill="#f8bf6e"/><path d="M0-8V18M0-8l-7-12M0-8l7-12" stroke="#5b4334" stroke-width="3" stroke-linecap="round"/>`

const flowers = (colours: readonly string[]) =>
  svg`${range(9).map((index) => {
    const [x, y] = [((index * 37) % 90) - 45, ((index * 23) % 26) - 13]
    return svg`<path d="M${x} ${y}v-12" stroke="#4fa05c" stroke-width="2.4"/><circle cx=${x} cy=${y - 14} r="6" fill=${colours[index % colours.length]}/><circle cx=${x} cy=${y - 14} r="2.2" fill="#fff3b0"/>`
  })}`

const child = (shirt: string, hair = '#3b2a24') => svg`
  <ellipse cx="0" cy="1" rx="20" ry="4.500" fill="#1d5b3c" opacity=".25"/>
  <path d="M-17 0c0-12 8-17 17-17s17 5 17 17z" fill="#3d5a80"/>
  <path d="M-12-12c0-18 4-25 12-25s12 7 12 25z" fill=${shirt}/>
  <circle cx="0" cy="-47" r="12" fill="#ffdcc0"/><path d="M-13-46c-1-14 8-17 13-17s14 3 13 17c-5-6-9-8-13-8s-8 2-13 8z" fill=${hair}/>
  <path d="M-16-22 0-18l16-4v12L0-6l-16-4z" fill="#fff" stroke="#d7dfe0" stroke-width="1"/><path d="M0-18v12" stroke="#c4cfd1" stroke-width="1.500"/>`

// ---- What is built ----

interface House {
  x: number
  base: number
  width: number
  floors: number
  bays: number
  wall: string
  shade: string
  band: string
  floor?: number
}

/** Rows of windows between bands, as school houses have them. */
function house({ x, base, width, floors, bays, wall, shade, band, floor = 62 }: House) {
  const top = base - floors * floor
  const bay = width / bays
  const windows = range(floors * bays).map((index) => ({
    x: x + (index % bays) * bay + bay * 0.18,
    y: top + Math.floor(index / bays) * floor + 15,
  }))
  const [w, h] = [bay * 0.64, floor - 29]
  return {
    art: svg`
      <path d="M${x - 14} ${base + 5}h${width + 44}l-12 10H${x - 8}z" fill="#1d5b3c" opacity=".2"/>
      <path d="M${x} ${top}h${width}v${base - top}H${x}z" fill=${wall}/>
      <path d="M${x + width - 16} ${top}h16v${base - top}h-16z" fill=${shade}/>
      ${windows.map(
        (
          pane,
        ) => svg`<path d="M${pane.x} ${pane.y}h${w}v${h}h${-w}z" fill="#8fc9dc"/><path d="M${pane.x} ${pane.y + h}l${w * 0.7} ${-h}h${w * 0.3}v${h * 0.4}l${-w * 0.42} ${h * 0.6}z" fill="#c6e8f0"/>
          <path d="M${pane.x + w / 2} ${pane.y}v${h}" stroke="#fff" stroke-width="3"/>`,
      )}
      ${range(floors).map((index) => svg`<path d="M${x - 5} ${top + index * floor - 4}h${width + 10}v8H${x - 5}z" fill=${band}/>`)}`,
    light: svg`${windows.map((pane, index) => (index % 7 === 3 ? nothing : svg`<path d="M${pane.x} ${pane.y}h${w}v${h}h${-w}z"/>`))}`,
  }
}

const BRICK = { wall: '#f9e7cf', shade: '#ecd2b0', band: '#d8694b' }
const WHITE = { wall: '#fdf8ee', shade: '#e9dfcd', band: '#2f8f7a' }
const BLUE = { wall: '#eaf2f5', shade: '#cfdfe6', band: '#3d7ea6' }

const hut = house({ x: 715, base: 566, width: 170, floors: 1, bays: 3, ...BRICK })
const first = house({ x: 660, base: 566, width: 280, floors: 2, bays: 5, ...BRICK })
const main = house({ x: 660, base: 566, width: 280, floors: 3, bays: 5, ...BRICK })
const leftWing = house({ x: 500, base: 566, width: 160, floors: 2, bays: 3, ...WHITE })
const rightWing = house({ x: 940, base: 566, width: 160, floors: 2, bays: 3, ...WHITE })
const library = house({ x: 236, base: 590, width: 196, floors: 2, bays: 4, ...BLUE })
const laboratory = house({ x: 1170, base: 588, width: 210, floors: 2, bays: 4, ...WHITE })

const door = svg`<path d="M766 570v-40a34 34 0 0 1 68 0v40z" fill="#a5523a"/><path d="M772 570v-38a28 28 0 0 1 56 0v38z" fill="#5f8fa3"/><path d="M800 504v66" stroke="#f9e7cf" stroke-width="4"/><path d="M752 566h96l10 10H742z" fill="#e9dcc7"/>`
const pitchedRoof = (x: number, y: number, width: number, height: number, fill: string, shade: string) =>
  svg`<path d="M${x - 18} ${y}l${width * 0.16} ${-height}h${width * 0.68 + 36}l${width * 0.16} ${height}z" fill=${fill}/><path d="M${x - 18} ${y}h${width + 36}v8H${x - 18}z" fill=${shade}/>`

const clockTower = svg`
  <path d="M762 384h76v-98h-76z" fill="#fdf3e1"/><path d="M822 384h16v-98h-16z" fill="#ecd2b0"/>
  <path d="M752 290 800 226l48 64z" fill="#d8694b"/><path d="m800 226 48 64h-20z" fill="#b9523a"/><path d="M800 228v-26" stroke="#b9523a" stroke-width="4"/><circle cx="800" cy="200" r="6" fill="#f4c542"/>
  <circle cx="800" cy="330" r="27" fill="#fff" stroke="#d8694b" stroke-width="6"/><path d="M800 330v-17m0 17 12 7" stroke="#34403c" stroke-width="4.500" stroke-linecap="round"/>`

const dome = svg`<path d="M270 466a64 56 0 0 1 128 0z" fill="#3d7ea6"/><path d="M334 410v56M302 420q-8 20-8 46M366 420q8 20 8 46" stroke="#6ba6c8" stroke-width="4" fill="none"/><path d="M328 412v-18h12v18z" fill="#2f6788"/><path d="M258 462h152v9H258z" fill="#2f6788"/>`

const observatory = svg`<path d="M1228 464a48 48 0 0 1 96 0z" fill="#dfe9ec"/><path d="M1276 416a48 48 0 0 1 48 48h-30a60 60 0 0 0-18-48z" fill="#bfd0d6"/><path d="m1262 446-26-46 16-9 28 44z" fill="#42606c"/><path d="M1218 460h116v9h-116z" fill="#2f8f7a"/>`

const flagpole = svg`
  <path d="M-22 4h44l-6-12h-32z" fill="#e9dcc7"/><path d="M0-8v-168" stroke="#dfe6e6" stroke-width="6" stroke-linecap="round"/><circle cx="0" cy="-180" r="6" fill="#f4c542"/>
  <path d="M3-172c22-12 40 10 66-2v44c-26 12-44-10-66 2z" fill="#e2493b"/><path d="M24-158c8-3 12 0 14 3 4-3 9-4 14-3v16c-6-1-10 0-14 3-4-3-9-4-14-2z" fill="#ffe9a8"/>`

const gate = svg`
  <path d="M548 764h38V640h-38zM1014 764h38V640h-38z" fill="#f9e7cf"/><path d="M574 764h12V640h-12zM1040 764h12V640h-12z" fill="#ecd2b0"/>
  <path d="M536 646h528l-22-30H558z" fill="#2f8f7a"/><path d="M536 646h528v9H536z" fill="#206b5b"/><path d="M660 656h280v40H660z" fill="#b9442f"/>
  <path d="M540 764h54v10h-54zM1006 764h54v10h-54z" fill="#d9c6a8"/>
  <text x="800" y="687" text-anchor="middle" font-size="30" font-weight="700" letter-spacing="12" fill="#ffe9a8">书声校园</text>`

const track = svg`
  <ellipse cx="1270" cy="744" rx="216" ry="72" fill="#d9704f"/><ellipse cx="1270" cy="744" rx="198" ry="62" fill="none" stroke="#f6c9b4" stroke-width="2.500"/><ellipse cx="1270" cy="744" rx="181" ry="53" fill="none" stroke="#f6c9b4" stroke-width="2.500"/>
  <ellipse cx="1270" cy="744" rx="164" ry="44" fill="#62bd7c"/><path d="M1270 700v88" stroke="#fff" stroke-width="3" opacity=".9"/><ellipse cx="1270" cy="744" rx="32" ry="13" fill="none" stroke="#fff" stroke-width="3" opacity=".9"/>
  <path d="M1112 758v-34h14v34M1414 758v-34h14v34" stroke="#fff" stroke-width="4" fill="none"/>`

const pond = svg`
  <path d="M150 762c20-44 120-56 200-44s130 34 100 66-130 44-210 36-108-24-90-58z" fill="#5fb7cf"/><path d="M172 764c22-34 108-44 176-34s104 28 80 50-112 32-180 26-92-20-76-42z" fill="#8fd6e4"/>
  <path d="M214 762h62M330 786h70M246 790h34" stroke="#fff" stroke-width="4" stroke-linecap="round" opacity=".7"/>
  <path d="M224 786a22 8 0 1 1 36 6zM356 752a22 8 0 1 1 38 4z" fill="#4aa56b"/><path d="M372 748c-12-4-14-14-10-20 4 3 7 5 10 12 2-7 6-10 10-12 3 8 0 16-10 20z" fill="#f59bb6"/>`

const fountain = svg`
  <ellipse cx="800" cy="640" rx="66" ry="17" fill="#d9c6a8"/><ellipse cx="800" cy="636" rx="58" ry="13" fill="#7fcbdd"/><path d="M794 636v-30h12v30z" fill="#e9dcc7"/><ellipse cx="800" cy="606" rx="25" ry="6.500" fill="#e9dcc7"/><ellipse cx="800" cy="604" rx="19" ry="4" fill="#a9e2ee"/>
  <path d="M800 600c-2-32-30-32-34 22M800 600c2-32 30-32 34 22M800 600v-28" stroke="#e8fbff" stroke-width="4" stroke-linecap="round" fill="none"/>`

const balloon = (colours: readonly [string, string, string]) => svg`
  <path d="M0-92c40 0 56 28 52 54-4 24-30 44-40 62h-24c-10-18-36-38-40-62-4-26 12-54 52-54z" fill=${colours[0]}/>
  <path d="M0-92c20 0 28 28 26 54-2 24-14 44-20 62H-6c-6-18-18-38-20-62-2-26 6-54 26-54z" fill=${colours[1]}/><path d="M0-92c7 0 10 28 9 54-1 24-6 44-7 62h-4c-1-18-6-38-7-62-1-26 2-54 9-54z" fill=${colours[2]}/>
  <path d="m-10 26-2 18m22-18 2 18" stroke="#8a6a4a" stroke-width="2.500"/><path d="M-14 43h28l-3 20h-22z" fill="#b98350"/>`

const kite = (fill: string) =>
  svg`<path d="m0-40 28 32L0 40-28-8z" fill=${fill}/><path d="M0-40v80M-28-8h56" stroke="#fff" stroke-width="3" opacity=".8"/><path d="M0 40c14 20-12 30 2 52 10 18-8 26 0 40" stroke=${fill} stroke-width="3.500" fill="none"/>`

const rainbow = svg`${['#ef6b5a', '#f6a04d', '#f8d65a', '#6fcb7e', '#5bb4e0', '#9b86d9'].map(
  (colour, index) =>
    svg`<path d="M${150 + index * 15} 560a${650 - index * 15} ${450 - index * 15} 0 0 1 ${1300 - index * 30} 0" stroke=${colour} stroke-width="15.500" fill="none"/>`,
)}`

const dove = svg`<path d="M-30 4C-14-8-6-4 0 4 2-14 14-28 32-32 30-14 24 0 12 10 22 12 30 10 38 6 32 22 12 28-4 20-14 16-20 10-30 4z" fill="#fff"/><path d="M-30 4l-9 3 10 3z" fill="#f2a33c"/>`

const firework = (colour: string) =>
  svg`<g stroke=${colour} stroke-width="4" stroke-linecap="round">${range(12).map((index) => {
    const [x, y] = [Math.cos((index * Math.PI) / 6), Math.sin((index * Math.PI) / 6)]
    return svg`<path d="M${18 * x} ${18 * y}L${58 * x} ${58 * y}M${70 * x} ${70 * y}L${72 * x} ${72 * y}"/>`
  })}</g>`

const lantern = svg`<circle cy="-14" r="46" fill="#ffb45a" opacity=".18"/><path d="M-18 10c-8-20-8-44 18-44s26 24 18 44z" fill="#ffc774"/><path d="M-12 10c-4-18-2-34 12-38 14 4 16 20 12 38z" fill="#ffe2a6"/><path d="M-12 10h24v5h-24z" fill="#d98a45"/>`
const LANTERNS = [
  [470, 240, 1],
  [250, 330, 0.7],
  [980, 290, 0.8],
  [1160, 330, 1],
  [900, 130, 0.6],
  [1450, 300, 0.7],
] as const

const bunting = svg`<path d="M500 440q150 56 300 0 150 56 300 0" stroke="#fff" stroke-width="3" fill="none"/>${range(17).map((index) => {
  const x = 518 + index * 35
  const half = index < 8.5 ? (x - 500) / 300 : (x - 800) / 300
  const y = 440 + 56 * 2 * half * (1 - half)
  return svg`<path d="M${x - 10} ${y}h20l-10 22z" fill=${['#ef6b5a', '#f8d65a', '#5bb4e0', '#6fcb7e'][index % 4]}/>`
})}`

const lamp = svg`<path d="M0 0v-74" stroke="#4d6a66" stroke-width="5" stroke-linecap="round"/><path d="M-11-74h22l-4-20H-7z" fill="#fff3c4"/><path d="M-13-94h26l-6-9H-7z" fill="#4d6a66"/>`
const lampLight = svg`<path d="M-11-74h22l-4-20H-7z"/><circle cy="-82" r="34" opacity=".25"/>`

const LAMPS = [
  [690, 646],
  [910, 646],
] as const

// From the back to the front.
const PARTS: readonly Part[] = [
  { from: 10, when: 'day', art: svg`<g opacity=".6">${rainbow}</g>` },
  {
    from: 10,
    when: 'night',
    light: svg`${at(330, 190, 1.3, firework('#ffb4a6'))}${at(1130, 150, 1.1, firework('#a9e6ff'))}${at(640, 110, 0.9, firework('#ffe9a0'))}`,
  },
  { from: 9, when: 'night', light: svg`${LANTERNS.map(([x, y, size]) => at(x, y, size, lantern))}` },
  {
    from: 9,
    when: 'day',
    art: svg`${at(250, 232, 1, balloon(['#ef6b5a', '#f6a04d', '#f8d65a']))}${at(1120, 150, 0.72, balloon(['#3d7ea6', '#5bb4e0', '#c6e8f0']))}`,
  },
  { from: 2, art: svg`${at(96, 556, 0.8, pine)}${at(160, 566, 0.95, pine)}${at(1480, 560, 0.85, pine)}${at(1540, 572, 1, pine)}` },
  { from: 6, art: svg`${library.art}${dome}`, light: library.light },
  { from: 8, art: svg`${laboratory.art}${observatory}`, light: laboratory.light },
  { from: 5, art: svg`${leftWing.art}${rightWing.art}`, light: svg`${leftWing.light}${rightWing.light}` },
  { from: 3, to: 3, art: svg`${hut.art}${pitchedRoof(715, 504, 170, 34, '#d8694b', '#b9523a')}`, light: hut.light },
  { from: 4, to: 6, art: svg`${first.art}${pitchedRoof(660, 442, 280, 40, '#d8694b', '#b9523a')}`, light: first.light },
  {
    from: 7,
    art: svg`${main.art}${clockTower}${pitchedRoof(660, 380, 280, 26, '#d8694b', '#b9523a')}`,
    light: svg`${main.light}<circle cx="800" cy="330" r="24"/>`,
  },
  { from: 3, art: door },
  { from: 10, art: bunting },
  { from: 4, art: svg`${at(470, 600, 0.72, tree())}${at(1130, 600, 0.75, tree('fresh'))}` },
  { from: 6, art: svg`${at(200, 618, 0.8, tree('fresh'))}${at(1420, 616, 0.85, tree())}` },
  { from: 7, art: fountain },
  { from: 4, art: at(420, 664, 1, flagpole) },
  { from: 5, art: track },
  { from: 7, art: pond },
  {
    from: 1,
    to: 1,
    art: svg`${at(800, 742, 2.6, sapling)}${at(560, 700, 1, butterfly)}${at(1010, 640, 0.8, butterfly)}${at(470, 800, 1.2, flowers(['#f59bb6', '#fff']))}${at(1150, 812, 1.2, flowers(['#f8d65a', '#fff']))}`,
  },
  { from: 2, art: svg`${at(512, 742, 0.8, bush)}` },
  { from: 2, art: at(0, 52, 1, gate) },
  { from: 6, art: svg`${LAMPS.map(([x, y]) => at(x, y, 0.9, lamp))}`, light: svg`${LAMPS.map(([x, y]) => at(x, y, 0.9, lampLight))}` },
  { from: 3, art: svg`${at(110, 740, 1.25, tree())}${at(1530, 730, 1.3, tree('fresh'))}` },
  { from: 9, art: svg`${at(470, 800, 1.15, tree('pink'))}${at(1110, 800, 1.15, tree('pink'))}` },
  {
    from: 8,
    art: svg`${at(560, 842, 1.05, child('#f0a63c'))}${at(620, 852, 1.05, child('#5bb4e0', '#2a211e'))}${at(1016, 846, 1.05, child('#ef6b5a', '#2a211e'))}${at(1450, 846, 1.1, child('#6fcb7e'))}`,
  },
  { from: 2, art: svg`${at(300, 868, 1.2, flowers(['#f8d65a', '#fff']))}` },
  { from: 5, art: svg`${at(1280, 870, 1.25, flowers(['#ef6b5a', '#f59bb6']))}${at(90, 850, 1.1, flowers(['#f59bb6', '#fff']))}` },
  { from: 9, when: 'day', art: svg`${at(420, 250, 0.9, kite('#ef6b5a'))}${at(1370, 260, 0.8, kite('#6fcb7e'))}` },
  { from: 10, when: 'day', art: svg`${at(560, 210, 0.9, dove)}${at(640, 160, 0.7, dove)}${at(1010, 230, 0.8, dove)}` },
]

const cloud = svg`<path d="M-70 20a24 24 0 0 1 8-46 40 40 0 0 1 74-14 30 30 0 0 1 44 18A22 22 0 0 1 60 20z" fill="#fff"/>`
const STARS = range(46).map((index) => [(index * 331) % 1600, (index * 173) % 400, 1.4 + (index % 3) * 0.9] as const)

const sky = (mode: ClassroomMode) => svg`
  <rect width="1600" height="900" fill="url(#sky)"/>
  ${
    mode === 'study'
      ? svg`${STARS.map(([x, y, r]) => svg`<circle cx=${x} cy=${y} r=${r} fill="#fff" opacity=".85"/>`)}
          <path d="M1352 80a56 56 0 1 0 26 92 62 62 0 0 1-26-92z" fill="#fdf0c0"/>`
      : svg`<circle cx="1340" cy="150" r="120" fill="#fff" opacity=".28"/><circle cx="1340" cy="150" r="62" fill=${mode === 'noon' ? '#ffc94a' : '#ffe08a'}/>
          <g opacity=".92">${at(330, 130, 1.2, cloud)}${at(760, 96, 0.8, cloud)}${at(1060, 190, 1, cloud)}</g>`
  }`

/** Hills, lawn and the way to the door: what is there before anybody has read a word. */
const land = svg`
  <path d="M0 520c120-90 240-110 360-60 110-110 260-120 380-20 120-80 260-90 380-10 130-80 300-70 480 50v120H0z" fill="url(#far)"/>
  <path d="M0 560c200-70 380-60 560-20s420 10 620-16 300-10 420 20v356H0z" fill="url(#lawn)"/>
  <path d="M0 700c260-50 500 10 800 0s560-50 800-6v206H0z" fill="url(#near)"/>
  <path d="M772 572h56c10 60 40 90 70 150 30 56 60 110 90 178H612c30-68 60-122 90-178 30-60 60-90 70-150z" fill="#efe0c2"/>
  <path d="M772 572h16c-6 70-40 120-66 180-20 46-42 92-60 148h-50c30-68 60-122 90-178 30-60 60-90 70-150z" fill="#f8eed8"/>`

const COLOURS: Readonly<Record<ClassroomMode, Readonly<Record<'sky' | 'far' | 'lawn' | 'near', readonly string[]>>>> = {
  reading: {
    sky: ['#6cc3f0', '#bfe8fa', '#fff3d6', '#ffe9c0'],
    far: ['#8fcfb4', '#b9e3bd'],
    lawn: ['#8bd08a', '#6fc07a'],
    near: ['#6fc27b', '#4fa968'],
  },
  noon: { sky: ['#4aaeea', '#a5dcf7', '#e9f8fb'], far: ['#8ccba0', '#c3e6a9'], lawn: ['#a3d67d', '#7fc46c'], near: ['#84c86c', '#5cae5c'] },
  study: {
    sky: ['#0d1f3f', '#243f6d', '#5a6f9e'],
    far: ['#5f86a0', '#7fa6a8'],
    lawn: ['#6fb08a', '#5a9f78'],
    near: ['#5aa27a', '#438c68'],
  },
}

/** The campus at one of its ten levels. What is new at this level grows into the picture. */
export function campusPicture(level: number, mode: ClassroomMode) {
  const time = mode === 'study' ? 'night' : 'day'
  const there = PARTS.filter(({ from, to = 10, when = time }) => from <= level && level <= to && when === time)
  const drawn = (of: 'art' | 'light') => there.map((part) => part[of] && svg`<g class=${part.from === level ? 'new' : ''}>${part[of]}</g>`)
  const gradient = ([id, stops]: [string, readonly string[]]) =>
    svg`<linearGradient id=${id} x2="0" y2="1">${stops.map((colour, index) => svg`<stop offset=${index / (stops.length - 1)} stop-color=${colour}/>`)}</linearGradient>`
  return html`<svg class="campus ${time}" viewBox="0 0 1600 900" preserveAspectRatio="xMidYMid slice" role="img" aria-label="校园成长第${level}级">
    <defs>
      ${Object.entries(COLOURS[mode]).map(gradient)}
      <filter id="moonlight" color-interpolation-filters="sRGB"><feColorMatrix values=".4 0 0 0 .02 0 .5 0 0 .05 0 0 .62 0 .14 0 0 0 1 0"/></filter>
    </defs>
    ${sky(mode)}
    <g class="scene">${land}${drawn('art')}</g>
    ${time === 'night' ? svg`<g class="lights">${drawn('light')}</g>` : nothing}
  </svg>`
}
