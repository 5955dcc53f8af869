import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { WebSocket } from 'ws'
import { chinaDate } from '../app/desktop/shared/china-time'
import { type School, startSchool } from './school'

async function openSchool(context: TestContext) {
  const school = await startSchool()
  context.after(() => school.stop())
  return school
}

const post = async (school: School, path: string, body: object, token = '') => {
  const reply = await fetch(`${school.origin}/api/v2/${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  })
  return { status: reply.status, ...(await reply.json()) }
}

/** A classroom's PC as far as the gateway sees it. */
function connect(school: School, deviceUid: string) {
  const socket = new WebSocket(school.gatewayUrl)
  const frames: { type: string; code?: string; seatLayout?: { seats: object[] } }[] = []
  const closed = new Promise<number>((resolve) => socket.on('close', resolve))
  const say = (frame: object) => socket.send(JSON.stringify(frame))
  socket.on('message', (data) => frames.push(JSON.parse(String(data))))
  socket.on('open', () => say({ type: 'identity', role: 'device', classId: '302', deviceUid, token: school.deviceToken(deviceUid) }))
  /** The next frame of that type. */
  const hear = (type: string) =>
    new Promise<Record<string, unknown>>((resolve) => {
      socket.on('message', (data) => {
        const frame = JSON.parse(String(data))
        if (frame.type === type) resolve(frame)
      })
    })
  return { frames, closed, say, hear }
}

test('pages of the client may ask, and a class gets in with its pass phrase alone', async (context) => {
  const school = await openSchool(context)
  const preflight = await fetch(`${school.origin}/api/v2/classes/verify`, {
    method: 'OPTIONS',
    headers: { Origin: 'null', 'Access-Control-Request-Headers': 'authorization, x-desktop-client' },
  })
  assert.equal(preflight.headers.get('access-control-allow-origin'), '*')
  assert.equal(preflight.headers.get('access-control-allow-headers'), 'authorization, x-desktop-client')

  const refused = await post(school, 'classes/verify', { token: 'wrong' })
  assert.deepEqual([refused.status, refused.success], [401, false])

  const { success, data } = await post(school, 'classes/verify', { token: school.passPhrase })
  assert.deepEqual([success, data.classId, data.className], [true, 302, '三年级二班'])
  const device = { classId: '302', schoolId: '12', deviceUid: 'pc-1' }
  const registered = await post(school, 'devices/register', device, data.sessionToken)
  assert.equal(registered.data.deviceToken, school.deviceToken('pc-1'))
  assert.equal((await post(school, 'devices/register', { ...device, classId: '303' }, data.sessionToken)).status, 401)
})

test('one PC speaks for a class; another is turned away until the first has gone', async (context) => {
  const school = await openSchool(context)
  const first = connect(school, 'pc-1')
  await school.connected()
  first.say({ type: 'ping' })

  const second = connect(school, 'pc-2')
  assert.equal(await second.closed, 1008)
  assert.equal(second.frames[0]?.code, 'DESKTOP_CLASS_ALREADY_ONLINE')
  const heard = first.frames.map(({ type }) => type)
  assert.deepEqual([heard[0], heard.at(-1)], ['identity:accepted', 'pong'])

  school.dropConnections()
  await school.waitFor(() => !school.online().length)
  connect(school, 'pc-2')
  assert.equal((await school.connected()).deviceUid, 'pc-2')
})

test('a school that failed and was switched off comes back on the same port', async (context) => {
  const school = await openSchool(context)
  school.fail('classes/verify', { status: 503, times: 1 })
  assert.equal((await post(school, 'classes/verify', {})).status, 503)
  assert.equal((await post(school, 'classes/verify', {})).status, 401)

  await school.stop()
  await assert.rejects(post(school, 'classes/verify', {}))
  await school.start()
  assert.equal((await post(school, 'classes/verify', { token: school.passPhrase })).success, true)
  assert.deepEqual(
    school.received.requests.map(({ status }) => status),
    [503, 401, 200],
  )
})

test('broadcasts wait for a class that was away, page by page and without commands', async (context) => {
  const school = await openSchool(context)
  const ids = Array.from({ length: 101 }, (_, index) => school.broadcasts.send({ content: `第 ${index + 1} 条`, fileType: 'image/png' }))
  school.broadcasts.command('lock_system')
  school.broadcasts.send({ content: '给三班', classId: 303 })

  const catchUp = async (afterId: string, token = school.passPhrase) => {
    const reply = await fetch(`${school.origin}/api/v2/desktop/broadcast-catch-up?classId=302&afterId=${afterId}&limit=100`, {
      headers: { Authorization: `Bearer ${token}` },
    })
    return (await reply.json()).data
  }
  const first = await catchUp('0')
  const second = await catchUp(first.nextCursor)
  assert.deepEqual(
    [...first.items, ...second.items].map(({ messageId }) => messageId),
    ids,
  )
  assert.deepEqual([first.hasMore, second.hasMore, (await catchUp(second.nextCursor)).items.length], [true, false, 0])
  assert.equal(JSON.parse(first.items[0].metadata).fileType, 'image/png')
  assert.equal(await catchUp('0', 'wrong'), undefined)
})

test('what the teacher changes at the desk reaches the classroom', async (context) => {
  const school = await openSchool(context)
  const { frames } = connect(school, 'pc-1')
  await school.connected()
  const act = (operation: string, ...said: unknown[]) =>
    fetch(`${school.origin}/desk/${operation}`, { method: 'POST', body: JSON.stringify(said) })

  assert.equal((await act('timetable/change', 1, '第一节', '音乐', 302)).status, 200)
  assert.equal((await act('seats/change', '王一诺', '没有这个人')).status, 400)
  await act('seats/change', '王一诺', '丁诺')

  const read = async (path: string) => {
    const reply = await fetch(`${school.origin}/api/v2/${path}`, { headers: { Authorization: `Bearer ${school.passPhrase}` } })
    return (await reply.json()).data
  }
  assert.equal((await read('schedules/course-schedules?classId=302'))[0].subject_name, '音乐')
  assert.deepEqual(
    (await read('seats/display/302')).seats.at(-1),
    frames
      .filter(({ type }) => type === 'class.data.updated')
      .at(-1)
      ?.seatLayout?.seats.at(-1),
  )
  const page = await fetch(`${school.deskUrl}/page.js`)
  assert.match(await page.text(), /发送到/)
})

test('each feature answers its class alone, and the class hears of every change', async (context) => {
  // A Saturday morning, which has no lessons of its own.
  const school = await startSchool({ now: () => Date.parse('2026-03-07T09:45:00+08:00') })
  context.after(() => school.stop())
  const { hear } = connect(school, 'pc-1')
  await Promise.all([school.connected(), hear('class.data.snapshot')])
  const read = async (path: string) => {
    const reply = await fetch(`${school.origin}/api/v2/${path}`, { headers: { Authorization: `Bearer ${school.passPhrase}` } })
    return (await reply.json()).data
  }

  const created = hear('class.todo.updated')
  const id = school.todos.add({ title: '带跳绳', feedbackRequired: true })
  assert.deepEqual((await created).item, (await read('class-todos/class/302')).items[0])
  const acknowledge = (classId: number) =>
    post(school, `class-todos/${id}/feedback`, { classId, feedbackText: '已收到' }, school.passPhrase)
  assert.equal((await acknowledge(303)).status, 401)
  assert.equal((await acknowledge(302)).data.item.feedbackStatus, 'confirmed')
  assert.equal(school.todos.answers.length, 1)
  const removed = hear('class.todo.updated')
  school.todos.remove(id)
  assert.equal((await removed).action, 'deleted')

  const marked = hear('class.data.snapshot')
  school.attendance.mark('丁诺', 'absent')
  const { absences, leaves } = (await marked).data as { absences: { student_name: string }[]; leaves: object[] }
  assert.deepEqual([absences.map(({ student_name }) => student_name), leaves.length], [['丁诺'], 1])

  school.timetable.beginLesson()
  const [, , second, , third, fourth] = await read('schedules/school-schedules')
  assert.deepEqual([second.end_time, third.start_time, third.end_time, fourth.start_time], ['09:45:00', '09:45:00', '10:25:00', '10:35:00'])
  assert.equal((await read('schedules/course-schedules')).at(-1).day_of_week, 6)
  school.timetable.endLesson()
  assert.throws(() => school.timetable.endLesson(), /没有上课/)
})

test('what is registered of a pupil is no record of another one with the same name', async (context) => {
  const school = await openSchool(context)
  const classId = 1012
  const pupils = school.seats.onDesk(classId)
  const [, second] = pupils.filter(({ name }) => name === '王芳')
  const sheet = {
    ...{ id: 'sheet-1', attendanceDate: chinaDate(Date.now()), sessionType: 'morning', source: 'manual_exceptions' },
    studentIds: pupils.map(({ id }) => String(id)),
    exceptions: [{ studentId: String(second?.id), status: 'late' }],
  }
  assert.equal((await post(school, 'attendance-confirmation/commit', { classId, ...sheet }, '112188')).success, true)
  assert.deepEqual(
    school.attendance.today(classId).flatMap(({ status, student_id }) => (status === 'late' ? student_id : [])),
    [second?.id],
  )
})

test('a PC learns its place and the weather there, also when a service is down', async (context) => {
  const school = await openSchool(context)
  const { DESKTOP_BROADCAST_IP_LOCATION_URL: place = '', DESKTOP_BROADCAST_GEOCODING_URL: geocoding } = school.environment
  const { DESKTOP_BROADCAST_WEATHER_URL: sky } = school.environment
  const where = JSON.parse(new TextDecoder('gbk').decode(await (await fetch(place)).arrayBuffer()))
  assert.deepEqual([where.pro, where.city], ['广东省', '深圳市'])
  const search = async (name: string) => (await (await fetch(`${geocoding}/v1/search?name=${name}`)).json()).results?.[0]
  assert.equal(await search('深圳市'), undefined)

  const { latitude, longitude } = await search('深圳')
  school.weather.change({ temperature_2m: -3 })
  const forecast = `${sky}/v1/forecast?latitude=${latitude}&longitude=${longitude}&current=temperature_2m`
  assert.deepEqual((await (await fetch(forecast)).json()).current, { temperature_2m: -3 })

  school.fail('/outside/ip', { status: 429, headers: { 'Retry-After': '60' } })
  const refused = await fetch(place)
  assert.deepEqual([refused.status, refused.headers.get('retry-after')], [429, '60'])
})
