/*
 * Lets somebody try out the counting of people on a video file or a camera, look through the
 * counted pictures and mark what was found wrongly or missed. The state is held in the variables
 * of the module: the handlers change them and then call the functions that draw from them.
 * Changing to another video or camera goes through lookAt, which ends what was running before.
 * Single analyses go through analyze, live counting through a loop with its own tracker, and both
 * end in showFrames, which replaces the list. Corrections are kept apart from the pictures, by
 * frameKey, until they are exported as JSON.
 */
import { html, nothing, render } from 'lit-html'
import { chinaDateTime } from '../../../desktop/shared/china-time'
import { refuse } from '../../../desktop/shared/outcome'
import { cameraMessage, openCameraStream, readCameraLock } from '../../../media/kit/camera'
import { closeStream } from '../../../media/kit/close-stream'
import { ask } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import type { PersonCountRequest, PersonDetectionAnswer, PersonDetectionResult } from '../../shared/person-detection'
import { captureVideoFrame, countImageBase64, countVideoPath, createCameraPersonCountLoop } from '../person-count-client'
import { type Annotations, annotate, type CountedFrame, fitPicture, frameKey, NONE, trainingSamples } from './annotations'
import { drawFrame } from './draw-frame'
import { createPersonTracker } from './person-tracker'

const MOST_LIVE_FRAMES = 40
const PICTURE = { maxWidth: 1920, quality: 0.86 }

const video = element('video') as HTMLVideoElement
const overlay = element('overlay') as HTMLCanvasElement
const button = (id: string) => element(id) as HTMLButtonElement

let videoPath = ''
let stream: MediaStream | undefined
/**
 * Replaced as a whole by showFrames and not changed in place. The variable after it is an index
 * into this list, with -1 for no picture.
 */
let frames: readonly CountedFrame[] = []
let shown = -1
let annotations = new Map<string, Annotations>()
let annotating = false
let live: ReturnType<typeof createCameraPersonCountLoop> | undefined
/** Rises whenever other pictures are looked at: what is still being counted then belongs to the ones before. */
let source = 0

const say = (text: string) => void (element('status').textContent = `[${chinaDateTime(Date.now()).slice(11)}] ${text}`)

/** What somebody has entered; an empty field has its usual value. */
const entered = (id: string, usual: number) => {
  const { value } = element(id) as HTMLInputElement
  return value.trim() === '' ? usual : Number(value)
}
const chosen = (id: string) => (element(id) as HTMLSelectElement).value

const options = () => ({
  scoreThreshold: entered('threshold', 0.2),
  tileMode: chosen('tileMode') as PersonCountRequest['tileMode'],
  countMode: chosen('countMode') as PersonCountRequest['countMode'],
})

// ---- What is looked at ----

async function selectVideo() {
  const file = await ask('person-count-select-video')
  if (!file) return
  // This has to come before the new path is set, since lookAt empties videoPath.
  lookAt(file.fileName)
  videoPath = file.filePath
  // A video element prefers srcObject to src, so a camera stream left here would hide the file.
  video.srcObject = null
  video.src = file.fileUrl
  annotations = new Map()
  showFrames([])
  updateButtons()
  say('视频已加载，可以点击“分析视频片段”。')
}

async function startCamera() {
  stopLive()
  try {
    // The camera is opened before lookAt, so if it fails, the video or stream shown so far stays
    // in place.
    const fresh = await openCameraStream(
      { audio: false, video: { width: { ideal: 1920 }, height: { ideal: 1080 } } },
      await readCameraLock(),
    )
    lookAt('摄像头实时画面')
    // Set only after lookAt, which closes whatever stream is held at that moment and would
    // otherwise close the new one.
    stream = fresh
    video.srcObject = fresh
    // A refused start of playback is only logged. The stream stays open, and the buttons are still
    // brought up to date.
    await video.play().catch((error) => console.warn('[person-count-test] the picture stands still:', error))
    updateButtons()
    say('摄像头已启动，可以点击“分析当前画面”。')
  } catch (error) {
    say(`摄像头启动失败：${cameraMessage(error)}`)
  }
}

/**
 * Raising the number first makes analyze drop answers that are still on their way. The caller then
 * sets either videoPath or stream, never both, and calls updateButtons again.
 */
function lookAt(name: string) {
  source += 1
  stopLive()
  closeStream(stream)
  stream = undefined
  videoPath = ''
  element('fileName').textContent = name
  element('empty').hidden = true
}

/**
 * Works out every button from videoPath, stream and live, so it has to run after any of them
 * changes. Analysing the current picture is open to a video too, but not while the live loop runs.
 */
function updateButtons() {
  const hasPicture = !!videoPath || !!stream
  button('analyzeVideo').disabled = !videoPath
  button('analyzeCamera').disabled = !hasPicture || !!live
  button('toggleRealtime').disabled = !hasPicture
  button('toggleRealtime').textContent = live ? '停止实时检测' : '开始实时检测'
  button('toggleRealtime').setAttribute('aria-pressed', String(!!live))
}

// ---- Counting ----

function resultOf(answer: PersonDetectionAnswer): PersonDetectionResult {
  // A failed answer becomes an error here, so analyze needs just one place to report failures.
  if (!answer.success) refuse(answer.message || answer.reason || '未知错误')
  return answer
}

/** Has something counted while its button is off. The answer is dropped if other pictures are looked at by then. */
async function analyze(id: string, count: () => Promise<PersonDetectionAnswer>, take: (result: PersonDetectionResult) => void) {
  // Example: counting starts while source is 3, then another video is chosen and source becomes 4.
  // The late answer, or its error, is then passed over in silence.
  const asked = source
  button(id).disabled = true
  try {
    const answer = await count()
    if (asked === source) take(resultOf(answer))
  } catch (error) {
    if (asked === source) say(`分析失败：${(error as Error).message}`)
  } finally {
    // The button is not simply switched on again, because the video or the live loop may have
    // changed during the wait.
    updateButtons()
  }
}

function analyzeVideo() {
  // Live results would otherwise replace the list of the video's pictures as soon as they came in.
  stopLive()
  say('正在调用本地 ONNX 模型分析视频，请稍等...')
  const section = {
    startSeconds: entered('startSeconds', 0),
    maxFrames: entered('maxFrames', 12),
    sampleIntervalSeconds: entered('intervalSeconds', 5),
  }
  return analyze(
    'analyzeVideo',
    () => countVideoPath(videoPath, { ...options(), ...section }),
    (result) => {
      // Fills in what the answer may leave out. A picture without a number gets a dash, which is
      // no number, so its corrections are kept by time.
      const counted = result.frames.map((frame) => ({
        ...frame,
        timeMs: frame.timeMs ?? 0,
        frameIndex: frame.frameIndex ?? '-',
        personCount: frame.personCount ?? 0,
        tilesUsed: frame.tilesUsed ?? 0,
        bodySupplementCount: frame.bodySupplementCount ?? 0,
      }))
      showFrames(counted)
      // Selects the first picture and moves the video to it. With an empty result it does nothing,
      // and no picture is selected.
      showFrame(0)
      showCounts(result.personCount, result.maxPersonCount, result.minPersonCount)
      // The largest count falls back to the steady one: with personCount 7 and no maximum, the
      // message says 7 for both.
      const { framesAnalyzed = 0, personCount = 0, maxPersonCount = personCount } = result
      say(`分析完成：抽取 ${framesAnalyzed} 帧，稳定人数 ${personCount}，最多 ${maxPersonCount}。`)
    },
  )
}

function analyzeCamera() {
  say('正在分析当前画面...')
  return analyze(
    'analyzeCamera',
    async () => countImageBase64(captureVideoFrame(video, PICTURE), options()),
    (result) => {
      const frame = frameOf(result)
      showNewest([frame])
      say(`当前画面识别完成：${frame.personCount} 人。`)
    },
  )
}

/**
 * The time is the position of the video when the answer is taken. As frameIndex is a dash, that
 * time also becomes the key: 2.345 seconds gives time:2345.
 */
const frameOf = (result: PersonDetectionResult): CountedFrame => ({
  timeMs: Math.round(video.currentTime * 1000),
  frameIndex: '-',
  personCount: result.personCount ?? 0,
  detections: result.detections,
  imageSize: result.imageSize,
  tilesUsed: result.tilesUsed ?? 0,
  headCount: result.headCount ?? 0,
  bodySupplementCount: result.bodySupplementCount ?? 0,
})

function toggleRealtime() {
  if (live) {
    stopLive()
    return say('实时检测已停止。')
  }
  // The width is 0 until the video knows its own size, and until then there is nothing to capture.
  if (!video.videoWidth) return say('画面未准备好，先播放视频或启动摄像头。')
  // Each run has its own tracker and cycle count, so people and pictures are numbered from 1
  // again.
  const track = createPersonTracker()
  let cycle = 0
  const fail = (message: string) => say(`实时检测失败：${message}`)
  showFrames([])
  live = createCameraPersonCountLoop({
    video,
    capture: PICTURE,
    // The interval and the options are handed over as functions, not values, so that they read the
    // fields at the moment they are called.
    intervalMs: () => entered('realtimeSeconds', 1.5) * 1000,
    inference: options,
    onError: ({ message }) => fail(message),
    onResult(answer) {
      if (!answer.success) return fail(answer.message || answer.reason || '未知错误')
      const seen = frameOf(answer)
      // The tracker's list takes the place of the detections. It also holds people missed in up to
      // three pictures, so 5 seen and 1 held over give a personCount of 6 beside a
      // detectorPersonCount of 5.
      const detections = track(seen.detections, seen.imageSize ?? videoSize())
      cycle += 1
      const frame = {
        ...seen,
        detections,
        frameIndex: `实时${cycle}`,
        personCount: detections.length,
        detectorPersonCount: seen.personCount,
      }
      // The newest picture comes first, and beyond 40 the oldest drops out of the list.
      showNewest([frame, ...frames].slice(0, MOST_LIVE_FRAMES))
      say(`实时跟踪中：跟踪 ${frame.personCount} 人，本轮检测 ${seen.personCount} 人，短暂漏检会保留为橙色虚线框。`)
    },
  })
  // Has to wait until live is set, since the caption of the button depends on it.
  updateButtons()
  say('实时检测已启动，会连续抓取当前画面并刷新识别框。')
  void live.runOnce()
}

/**
 * Can be called at any time, also when no loop runs.
 */
function stopLive() {
  live?.stop()
  live = undefined
  updateButtons()
}

// ---- What was found ----

const videoSize = () => ({ width: video.videoWidth || overlay.clientWidth, height: video.videoHeight || overlay.clientHeight })
const pictureSize = () => frames[shown]?.imageSize ?? videoSize()
const marksOf = (frame: CountedFrame | undefined) => (frame && annotations.get(frameKey(frame))) ?? NONE

const redraw = () => drawFrame(overlay, frames[shown], pictureSize(), marksOf(frames[shown]))

/**
 * A single number fills all three fields: showCounts(5) shows 5 as steady, most and least. Without
 * any number each shows a dash.
 */
function showCounts(stable: number | undefined, most = stable, least = stable) {
  for (const [id, count] of Object.entries({ stableCount: stable, maxCount: most, minCount: least })) {
    element(id).textContent = String(count ?? '-')
  }
}

/**
 * Sets the state first, because the three drawing calls read it. With show at -1 no frame is
 * found, and redraw leaves the overlay empty.
 */
function showFrames(counted: readonly CountedFrame[], show = -1) {
  frames = counted
  shown = show
  drawList()
  countMarks()
  redraw()
}

/** Shows the newest picture, and leaves the video where it is. */
function showNewest(counted: readonly CountedFrame[]) {
  showFrames(counted, 0)
  showCounts(counted[0]?.personCount)
}

function showFrame(index: number) {
  const frame = frames[index]
  if (!frame) return
  shown = index
  drawList()
  // A camera cannot go back to an earlier picture.
  if (videoPath) video.currentTime = Math.max(0, frame.timeMs / 1000)
  // Draws the boxes at once. When the video has reached the new place, the seeked listener draws
  // them again.
  redraw()
  say(`显示第 ${index + 1} 帧：${frame.personCount} 人。`)
}

function drawList() {
  const row = (frame: CountedFrame, index: number) => {
    const { timeMs, personCount, detectorPersonCount, headCount, bodySupplementCount, tilesUsed, frameIndex } = frame
    // Only live pictures have a detectorPersonCount. They show followed against detected people,
    // the others heads and additions by body.
    const found =
      detectorPersonCount === undefined
        ? `头 ${headCount ?? '-'}，身体补漏 ${bodySupplementCount}`
        : `跟踪 ${personCount}，检测 ${detectorPersonCount}`
    // With nothing, lit-html leaves the attribute out altogether, so only the chosen row has
    // aria-current.
    return html`<button aria-current=${index === shown || nothing} @click=${() => showFrame(index)}>
      <span class="grow"><b>${(timeMs / 1000).toFixed(1)} 秒</b>${found}，切片 ${tilesUsed}，帧 ${frameIndex}</span>
      <strong>${personCount}</strong>
    </button>`
  }
  render(frames.length ? frames.map(row) : html`<p class="faint">暂无帧结果。</p>`, element('frames'))
}

// ---- Corrections, from which the program learns ----

function countMarks() {
  // Sums over all corrections held, not just those of the picture shown.
  const all = [...annotations.values()]
  const wrong = all.reduce((sum, { falsePositiveIndexes }) => sum + falsePositiveIndexes.length, 0)
  const missed = all.reduce((sum, { missedPoints }) => sum + missedPoints.length, 0)
  element('annotationSummary').textContent = `误检 ${wrong} / 漏检 ${missed}`
}

function toggleAnnotate() {
  annotating = !annotating
  document.body.classList.toggle('annotating', annotating)
  button('toggleAnnotate').setAttribute('aria-pressed', String(annotating))
  say(annotating ? '标注模式已开启：点框标误检，点漏掉学生头部标漏检。' : '标注模式已关闭。')
}

// Turns a press back into pixels of the picture, the reverse of what drawFrame does. With a 2000
// by 1000 picture in a 1000 by 1000 overlay, scale is 0.5 and top 250, so a press at height 300
// means row 100. A press at height 200 gives -100, which is the empty margin, and is ignored.
overlay.onclick = ({ offsetX, offsetY }) => {
  const frame = frames[shown]
  if (!annotating || !frame) return
  const picture = pictureSize()
  const { scale, left, top } = fitPicture({ width: overlay.clientWidth, height: overlay.clientHeight }, picture)
  const [x, y] = [(offsetX - left) / scale, (offsetY - top) / scale]
  if (x < 0 || y < 0 || x > picture.width || y > picture.height) return
  annotations.set(frameKey(frame), annotate(frame, marksOf(frame), x, y))
  countMarks()
  redraw()
}

function clearFrameAnnotations() {
  const frame = frames[shown]
  if (!frame) return
  annotations.delete(frameKey(frame))
  countMarks()
  redraw()
  say('已清除当前帧标注。')
}

function exportAnnotations() {
  // Takes only pictures that are in the list now and have at least one correction.
  const samples = trainingSamples(frames, annotations)
  const content = JSON.stringify({ videoPath, exportedAt: new Date().toISOString(), frames: samples }, null, 2)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([content], { type: 'application/json' }))
  link.download = `person-count-annotations-${Date.now()}.json`
  link.click()
  // The download reads the address only after the press.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  say(`已导出 ${samples.length} 帧训练标注。`)
}

/**
 * Each name is both the function and the id of its button, so renaming one means changing the
 * page's markup too.
 */
const presses = {
  selectVideo,
  startCamera,
  analyzeVideo,
  analyzeCamera,
  toggleRealtime,
  toggleAnnotate,
  clearFrameAnnotations,
  exportAnnotations,
}
for (const [id, press] of Object.entries(presses)) button(id).onclick = () => void press()
// The size of the video, and with it the place of every box, may become known or change at these
// moments.
for (const change of ['play', 'seeked', 'loadedmetadata']) video.addEventListener(change, redraw)
window.addEventListener('resize', redraw)
// Gives the camera back when the page is left.
window.addEventListener('pagehide', () => closeStream(stream))
drawList()
say('准备就绪。')
