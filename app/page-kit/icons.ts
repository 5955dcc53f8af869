import { html, render, type TemplateResult } from 'lit-html'

/** Line icons on a field of 24 by 24; they take the size and the colour of the text around them. */
export const icon = (name: IconName): TemplateResult =>
  html`<svg class="icon" viewBox="0 0 24 24" aria-hidden="true"><path d=${shapes[name]} /></svg>`

/** Draws the icons that the page's own markup names: <span data-icon="close"></span>. */
export function drawIcons(within: ParentNode = document) {
  for (const place of within.querySelectorAll<HTMLElement>('[data-icon]')) render(icon(place.dataset.icon as IconName), place)
}

export type IconName = keyof typeof shapes

const circle = (x: number, y: number, radius: number) =>
  `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0 ${-2 * radius} 0`
const box = (x: number, y: number, width: number, height: number, radius = 2) =>
  `M${x + radius} ${y}h${width - 2 * radius}a${radius} ${radius} 0 0 1 ${radius} ${radius}v${height - 2 * radius}a${radius} ${radius} 0 0 1 ${-radius} ${radius}h${2 * radius - width}a${radius} ${radius} 0 0 1 ${-radius} ${-radius}v${2 * radius - height}a${radius} ${radius} 0 0 1 ${radius} ${-radius}z`
const dot = (x: number, y: number) => circle(x, y, 0.4)
const CLOUD = 'M7 20a4.5 4.5 0 0 1-.4-9A5.8 5.8 0 0 1 17.7 12 4 4 0 0 1 17.5 20z'
const RAISED_CLOUD = 'M7 15a4.5 4.5 0 0 1-.4-9A5.8 5.8 0 0 1 17.7 7 4 4 0 0 1 17.5 15z'

const shapes = {
  // Windows and ways
  close: 'M6 6l12 12M18 6L6 18',
  minimize: 'M6 12h12',
  maximize: box(6, 6, 12, 12),
  restore: `${box(5, 9, 10, 10)}M9 6.5a1.5 1.5 0 0 1 1.5-1.5H17a2 2 0 0 1 2 2v6.5a1.5 1.5 0 0 1-1.5 1.5`,
  fullscreen: 'M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5',
  'leave-fullscreen': 'M9 4v5H4M20 9h-5V4M15 20v-5h5M4 15h5v5',
  back: 'M15 5l-7 7 7 7',
  next: 'M9 5l7 7-7 7',
  up: 'M5 15l7-7 7 7',
  down: 'M5 9l7 7 7-7',
  'arrow-right': 'M4 12h16M14 6l6 6-6 6',
  menu: 'M4 7h16M4 12h16M4 17h16',
  more: `${dot(5, 12)}${dot(12, 12)}${dot(19, 12)}`,
  grip: `${dot(9, 6)}${dot(15, 6)}${dot(9, 12)}${dot(15, 12)}${dot(9, 18)}${dot(15, 18)}`,
  pin: 'M8.5 4h7l-1 6 3 3.5h-11l3-3.5zM12 13.5V20.5',
  link: 'M14 4h6v6M20 4l-9 9M18 14v4a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h4',

  // Actions
  check: 'M5 12.5l4.5 4.5L19 7.5',
  plus: 'M12 5v14M5 12h14',
  search: `${circle(11, 11, 6.5)}M16 16l4.5 4.5`,
  refresh: 'M19.5 12a7.5 7.5 0 1 1-2.2-5.3L20 9M20 4v5h-5',
  edit: 'M4 20l1-4.5L16 4.5a2 2 0 0 1 2.8 0l.7.7a2 2 0 0 1 0 2.8L8.5 19zM14 6.5l3.5 3.5',
  trash: 'M4 7h16M9 7V4.5h6V7M6 7l1 13h10l1-13M10 11v5M14 11v5',
  copy: `${box(9, 9, 11, 11)}M5 15a1 1 0 0 1-1-1V6a2 2 0 0 1 2-2h8a1 1 0 0 1 1 1`,
  download: 'M12 4v11M7 10.5l5 5 5-5M4 20h16',
  upload: 'M12 16V5M7 9.5l5-5 5 5M4 20h16',
  print: `M7 9V4h10v5M7 17H5a2 2 0 0 1-2-2v-4a2 2 0 0 1 2-2h14a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2h-2${box(7, 14, 10, 6, 1)}`,
  send: 'M20 4L10.5 13.5M20 4l-6 16-3.5-6.5L4 10z',
  undo: 'M8 5L4 9l4 4M4 9h10a5.5 5.5 0 0 1 0 11H8',
  eye: `M2.5 12C5 7.5 8.3 5.5 12 5.5s7 2 9.5 6.5c-2.5 4.5-5.8 6.5-9.5 6.5S5 16.5 2.5 12z${circle(12, 12, 2.8)}`,
  'eye-off':
    'M4 4l16 16M9.8 5.8A9 9 0 0 1 12 5.5c3.7 0 7 2 9.5 6.5a15 15 0 0 1-2.8 3.6M6.3 7.3A14 14 0 0 0 2.5 12c2.5 4.5 5.8 6.5 9.5 6.5a9.3 9.3 0 0 0 4.7-1.3M10 10a2.8 2.8 0 0 0 4 4',
  backspace: 'M8.5 5.5H19a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H8.5L3 12zM11.5 9.5l5 5M16.5 9.5l-5 5',
  shift: 'M12 4l8 8.5h-4V19H8v-6.5H4z',
  keyboard: `${box(2.5, 6, 19, 12)}${dot(6.5, 10)}${dot(10.2, 10)}${dot(13.8, 10)}${dot(17.5, 10)}M8 14.5h8`,

  // Sound and pictures
  play: 'M7.5 5l11 7-11 7z',
  pause: 'M8.5 5.5v13M15.5 5.5v13',
  stop: box(6.5, 6.5, 11, 11),
  speaker: 'M4 9.5v5h3.5L12 18.5v-13L7.5 9.5zM15.5 9a4.2 4.2 0 0 1 0 6M18 6.5a7.8 7.8 0 0 1 0 11',
  mute: 'M4 9.5v5h3.5L12 18.5v-13L7.5 9.5zM16 9.5l5 5M21 9.5l-5 5',
  microphone: `${box(9, 3, 6, 11, 3)}M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3`,
  camera: `M3 9a2 2 0 0 1 2-2h2.5L9 4.5h6L16.5 7H19a2 2 0 0 1 2 2v8.5a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z${circle(12, 13, 3.5)}`,
  video: `${box(3, 6.5, 12, 11)}M15 11l6-3.5v9L15 13`,
  image: `${box(3.5, 4.5, 17, 15)}${circle(8.5, 9.5, 1.5)}M4 17l5-4.5 3.5 3L16 11.5l4.5 4`,

  // The school
  home: 'M4 11l8-7 8 7M6 9.5V20h12V9.5M10 20v-5.5h4V20',
  broadcast: 'M4 10v4h3l9 5V5l-9 5zM7.5 14l1.5 5.5h2.5L10.5 16M19 9.5a3.5 3.5 0 0 1 0 5',
  message: 'M5 5h14a2 2 0 0 1 2 2v8.5a2 2 0 0 1-2 2h-7L7.5 21v-3.5H5a2 2 0 0 1-2-2V7a2 2 0 0 1 2-2zM7.5 9.5h9M7.5 13h6',
  mail: `${box(3, 5.5, 18, 13)}M3.5 7.5L12 13.5l8.5-6`,
  bell: 'M6 16.5V11a6 6 0 0 1 12 0v5.5l1.5 1.5h-15zM10 21h4M12 5V3.5',
  clock: `${circle(12, 12, 8.5)}M12 7.5V12l3 2`,
  timer: `${circle(12, 13.5, 7.5)}M12 9.5v4M9.5 3h5M18 6l1.5 1.5`,
  calendar: `${box(4, 5.5, 16, 15)}M4 10.5h16M8.5 3v4.5M15.5 3v4.5`,
  book: 'M12 6.5C10 5 7 4.5 3.5 4.5V18c3.5 0 6.5.5 8.5 2 2-1.5 5-2 8.5-2V4.5C17 4.5 14 5 12 6.5zM12 6.5V20',
  paper: 'M6 3.5h8l5 5V19a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 5 19V5a1.5 1.5 0 0 1 1-1.5zM14 3.5v5h5M8.5 12.5h7M8.5 16h5',
  folder: 'M3.5 6.5a1.5 1.5 0 0 1 1.5-1.5h4.5l2 2.5H19a1.5 1.5 0 0 1 1.5 1.5v8.5A1.5 1.5 0 0 1 19 19H5a1.5 1.5 0 0 1-1.5-1.5z',
  attendance: `${box(5, 5, 14, 15.5)}M9 3.5h6V7H9zM8.5 13.5l2.5 2.5 4.5-5`,
  seats: `${box(3.5, 4, 7, 6)}${box(13.5, 4, 7, 6)}${box(3.5, 14, 7, 6)}${box(13.5, 14, 7, 6)}`,
  person: `${circle(12, 8, 4)}M4.5 20.5c0-4 3-6.5 7.5-6.5s7.5 2.5 7.5 6.5`,
  people: `${circle(9, 8.5, 3.5)}M2.5 19.5c0-3.5 2.5-5.5 6.5-5.5s6.5 2 6.5 5.5M15.5 5.3a3.5 3.5 0 0 1 0 6.4M18 14.5c2.2.8 3.5 2.5 3.5 5`,
  dice: `${box(4, 4, 16, 16, 3)}${dot(8.5, 8.5)}${dot(15.5, 8.5)}${dot(12, 12)}${dot(8.5, 15.5)}${dot(15.5, 15.5)}`,
  star: 'M12 3.5l2.6 5.4 5.9.8-4.3 4.1 1.1 5.9L12 16.8l-5.3 2.9 1.1-5.9-4.3-4.1 5.9-.8z',
  trophy:
    'M7.5 4h9v6a4.5 4.5 0 0 1-9 0zM7.5 6H4v1.5A3.5 3.5 0 0 0 7.5 11M16.5 6H20v1.5a3.5 3.5 0 0 1-3.5 3.5M12 14.5V18M8 20.5h8M9.5 20.5c0-1.5 1-2.5 2.5-2.5s2.5 1 2.5 2.5',
  thumb:
    'M7.5 11v9H4.5a1 1 0 0 1-1-1v-7a1 1 0 0 1 1-1zM7.5 11l4-7.5c1.7 0 2.6 1 2.3 2.7L13 9.5h5.2a2 2 0 0 1 2 2.4l-1.3 6.5a2 2 0 0 1-2 1.6H7.5',
  feather: 'M20 4c-7-.5-13.5 3-13.5 10.5v3h3C17 17.5 20.5 11 20 4zM4 20L14.5 9.5M10 14h5',
  shield: 'M12 3.5l7.5 2.8v5.2c0 4.5-3 7.5-7.5 9-4.5-1.5-7.5-4.5-7.5-9V6.3zM8.5 12l2.5 2.5 4.5-4.5',
  gift: `${box(4.5, 11, 15, 9.5, 1.5)}${box(3.5, 7, 17, 4, 1)}M12 7v13.5M12 7C9 7 7.5 6 7.5 4.8c0-2 3.5-2 4.5 2.2 1-4.2 4.5-4.2 4.5-2.2C16.5 6 15 7 12 7z`,
  broom: 'M19.5 3.5L12 12M9 10.5l4.5 4c0 3-2 5.5-5.5 6L3.5 16C6 15.5 7.5 13.5 9 10.5zM7 17.5l2-2',
  chart: 'M4 4v16h16M8.5 16v-4M13 16V8M17.5 16v-6',
  question: `${circle(12, 12, 8.5)}M9.5 9.7a2.6 2.6 0 1 1 3.9 2.2c-.9.5-1.4 1-1.4 2${dot(12, 16.6)}`,
  sparkle: 'M11 4l1.8 5.2L18 11l-5.2 1.8L11 18l-1.8-5.2L4 11l5.2-1.8zM18.5 15.5v5M16 18h5',
  monitor: `${box(3, 4.5, 18, 12)}M12 16.5V20M8 20h8`,
  call: 'M6.5 3.5h3L11 8 9 9.5a12 12 0 0 0 5.5 5.5l1.5-2 4.5 1.5v3a2 2 0 0 1-2 2C10.5 19.5 4.5 13.5 4.5 5.5a2 2 0 0 1 2-2z',
  phone: `${box(7, 2.5, 10, 19)}M11 18.5h2`,
  qr: `${box(4, 4, 6, 6, 1)}${box(14, 4, 6, 6, 1)}${box(4, 14, 6, 6, 1)}M14 14h2.5v2.5M20 14v2.5M14 20h2.5M20 20v-.5`,
  tools: `${box(4, 4, 7, 7)}${box(4, 14, 7, 6)}${box(14, 14, 6, 6)}${circle(17, 7.5, 3.5)}`,

  // The client and its state
  settings: `M10.5 3.4a3 3 0 0 1 3 0l5 2.9a3 3 0 0 1 1.5 2.6v6.2a3 3 0 0 1-1.5 2.6l-5 2.9a3 3 0 0 1-3 0l-5-2.9A3 3 0 0 1 4 15.1V8.9a3 3 0 0 1 1.5-2.6z${circle(12, 12, 3)}`,
  sliders: `M4 7h8M17 7h3M4 17h3M12 17h8${circle(14.5, 7, 2.5)}${circle(9.5, 17, 2.5)}`,
  lock: `${box(5, 10.5, 14, 10)}M8 10.5V8a4 4 0 0 1 8 0v2.5M12 14.5v2`,
  unlock: `${box(5, 10.5, 14, 10)}M8 10.5V8a4 4 0 0 1 7.7-1.5M12 14.5v2`,
  power: 'M12 3.5V12M7 6.5a7.5 7.5 0 1 0 10 0',
  logout: 'M14 4H6.5A1.5 1.5 0 0 0 5 5.5v13A1.5 1.5 0 0 0 6.5 20H14M10 12h10.5M17 8.5l3.5 3.5-3.5 3.5',
  online: `M3 9.5a13 13 0 0 1 18 0M6.2 13a8.5 8.5 0 0 1 11.6 0M9.3 16.3a4 4 0 0 1 5.4 0${dot(12, 19.5)}`,
  offline: `M4 4l16 16M3 9.5a13 13 0 0 1 4.5-3M11 5.7a13 13 0 0 1 10 3.8M6.2 13a8.5 8.5 0 0 1 4.8-2.3M9.3 16.3a4 4 0 0 1 5.4 0${dot(12, 19.5)}`,
  info: `${circle(12, 12, 8.5)}M12 11v5.5${dot(12, 7.8)}`,
  warning: `M12 4l9 16H3zM12 10v4.5${dot(12, 17.2)}`,
  sun: `${circle(12, 12, 4)}M12 3v1.5M12 19.5V21M3 12h1.5M19.5 12H21M5.6 5.6l1.1 1.1M17.3 17.3l1.1 1.1M5.6 18.4l1.1-1.1M17.3 6.7l1.1-1.1`,
  cloud: CLOUD,
  'sun-cloud': `M8.2 6.6a4 4 0 0 1 7.4 1.6M12 1.5V3M5.5 4l1 1M18.5 4l-1 1M3.5 9.5H5${CLOUD}`,
  rain: `${RAISED_CLOUD}M8 18l-1 3M12.5 18l-1 3M17 18l-1 3`,
  snow: `${RAISED_CLOUD}${dot(8, 19)}${dot(12, 21.5)}${dot(16, 19)}`,
  thunder: `${RAISED_CLOUD}M13 14l-3 4.5h3.5L11 22.5`,
  fog: `${RAISED_CLOUD}M5 18.5h14M7.5 21.5h9`,
  moon: 'M20 14.5A8.5 8.5 0 1 1 9.5 4a7 7 0 0 0 10.5 10.5z',
}
