import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AuthData } from '../../connection/shared/auth'
import { decideLogin, type LoginDecisionNeeds } from './login-decision'

const saved: AuthData = { classId: 31, token: '', sessionToken: 'secret' }

test('a start logs in with the saved login, online or not, and asks for one otherwise', async () => {
  const cases: [situation: Partial<Parameters<typeof start>[0]>, told: string[]][] = [
    [{}, ['cached-login-restoring', 'main window', 'cached-login-restored', 'school', 'connection']],
    [{ offline: true }, ['cached-login-restoring', 'main window', 'cached-login-restored', 'school', 'connection']],
    [{ auth: { ...saved, classId: '' } }, ['login-window-required', 'login window']],
    [{ auth: { classId: 31, token: '  ' } }, ['login-window-required', 'login window']],
    [{ auth: null }, ['login-window-required', 'login window']],
    [{ autoLogin: false }, ['login-window-required', 'login window']],
    [{ ignoreSavedLogin: true }, ['login-window-required', 'login window']],
    [{ loggedOutMeanwhile: true }, ['cached-login-restoring', 'main window', 'cached-login-restored', 'school']],
  ]
  for (const [situation, told] of cases) assert.deepEqual((await start(situation)).told, told, JSON.stringify(situation))
})

test('a later validation only records what the server said', async () => {
  for (const [answer, recorded] of [
    [async () => ({ classId: '31' }), undefined],
    [async () => ({ classId: 32 }), 'cached-class-mismatch'],
    [() => Promise.reject(new Error('offline')), 'cached-login-validation-failed'],
  ] as const) {
    const { told, validate } = await start({ answer })
    await validate()
    assert.equal(told[5], recorded)
  }
})

async function start({
  auth = saved as AuthData | null,
  autoLogin = true,
  ignoreSavedLogin = false,
  offline = false,
  loggedOutMeanwhile = false,
  answer = (async () => ({ classId: 31 })) as () => Promise<{ classId: unknown }>,
}) {
  const told: string[] = []
  let validation = () => {}
  let isReadable = false
  const scope = { generation: 0, identity: '', origin: '' }
  const needs: LoginDecisionNeeds = {
    policy: { get: () => ({ forceStartup: false, autoLogin, startMinimized: true }), record: (event) => void told.push(event) },
    ignoreSavedLogin,
    authSession: {
      capture: () => scope,
      isCurrent: () => !loggedOutMeanwhile,
      scheduleValidation(delay: number, run: (current: typeof scope) => void) {
        assert.equal(delay, 165_000)
        validation = () => run(scope)
        return scope
      },
    } as unknown as LoginDecisionNeeds['authSession'],
    prepareLogin: async () => void (isReadable = true),
    readAuthData: () => (isReadable ? auth : null),
    async refreshSchool() {
      told.push('school')
      if (offline) throw new Error('offline')
    },
    openLoginWindow: () => void told.push('login window'),
    openMainWindowWithAuth: () => !!told.push('main window'),
    connect: () => void told.push('connection'),
    verifyCredential: answer,
    random: () => 0.5,
  }
  await decideLogin(needs)
  return {
    told,
    async validate() {
      validation()
      await new Promise((resolve) => setImmediate(resolve))
    },
  }
}
