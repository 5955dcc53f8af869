import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ExitRequestType } from '../../desktop/main/supervision'
import type { ExitFlowState } from '../shared/channels'
import { createExitFlow, type ExitFlowNeeds } from './exit-flow'

const never = new Promise<never>(() => {})
const ASKS = { requireForQuit: true, requireForLogout: false, emailNotify: false }

function open(needs: Partial<ExitFlowNeeds> = {}) {
  const said: string[] = []
  const phases: ExitFlowState['phase'][] = []
  const decisions: string[] = []
  let left = 0
  let closed = 0
  const flow = createExitFlow({
    readAuth: () => ({ classId: 7, token: 'secret' }),
    fetchPolicy: async () => ASKS,
    createRequest: async () => ({ id: '1', exitCode: '', expiresAt: '' }),
    createPrompt: () => ({ outcome: never, close: () => void closed++ }),
    poll: () => never,
    markDecision: async (_id, decision, note) => void decisions.push(`${decision} ${note}`),
    notify: (message) => said.push(message),
    publish: ({ phase }) => phases.push(phase),
    ...needs,
  })
  const leave = (type: ExitRequestType = 'quit_app') => flow.request(type, () => void left++)
  return { leave, flow, said, phases, decisions, left: () => left, closed: () => closed }
}

test('a class leaves when its teacher agrees, or has told it the code', async () => {
  const prompt = (outcome: 'code' | 'cancel') => () => ({ outcome: Promise.resolve(outcome), close() {} })
  const cases: [what: string, needs: Partial<ExitFlowNeeds>, leaves: boolean, said: string[], decisions: string[]][] = [
    ['approved', { poll: async () => ({ status: 'approved' }) }, true, [], []],
    ['refused', { poll: async () => ({ status: 'rejected' }) }, false, ['教师已拒绝本次退出申请。'], []],
    ['no answer', { poll: async () => ({ status: 'expired' }) }, false, ['等待教师确认超时。'], []],
    ['the code', { createPrompt: prompt('code') }, true, [], ['approved 通过退出码验证']],
    ['given up', { createPrompt: prompt('cancel') }, false, ['已取消本次退出申请。'], ['rejected 客户端取消退出']],
    [
      'nothing to type',
      { createPrompt: () => undefined, poll: async () => ({ status: 'approved' }) },
      true,
      ['退出审批申请已提交，请等待教师确认。'],
      [],
    ],
    ['the school is away', { poll: () => Promise.reject(new Error('请检查网络')) }, false, ['请检查网络'], []],
  ]
  for (const [what, needs, leaves, said, decisions] of cases) {
    const opened = open(needs)
    await opened.leave()
    assert.deepEqual([opened.left(), opened.said, opened.decisions], [leaves ? 1 : 0, said, decisions], what)
    assert.equal(opened.flow.state().busy, false, what)
  }
})

test('a class can ask for one way out at a time, and need not ask where the school does not want it', async () => {
  const { leave, phases, left } = open()
  void leave()
  assert.deepEqual(await leave(), { accepted: false })

  const free = open()
  await free.leave('logout_account')
  assert.deepEqual(free.phases, ['checking', 'executing', 'idle'])
  assert.deepEqual([free.left(), left()], [1, 0])
  assert.deepEqual(phases, ['checking', 'creating', 'waiting'])
})

test('a class whose login the school no longer takes can log out, and a PC without a class needs nobody’s word', async () => {
  const refusals: Partial<ExitFlowNeeds>[] = [
    { fetchPolicy: async () => ({ ...ASKS, requireForLogout: true, isLoginRefused: true }) },
    { fetchPolicy: async () => ({ ...ASKS, requireForLogout: true }), createRequest: async () => 'login-refused' },
  ]
  for (const needs of refusals) {
    const opened = open(needs)
    await opened.leave()
    assert.deepEqual([opened.left(), opened.said], [0, ['学校已不再接受本班的登录。请先退出账号，再退出程序。']])
    await opened.leave('logout_account')
    assert.equal(opened.left(), 1)
  }
  const without = open({ readAuth: () => null })
  await without.leave()
  assert.deepEqual([without.left(), without.said], [1, []])
})
