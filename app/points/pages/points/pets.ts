import { html, nothing, render } from 'lit-html'
import type { Pupil } from '../../../class-data/kit/student-picker'
import { failure } from '../../../desktop/shared/outcome'
import { ask, textForPeople } from '../../../page-kit/channels'
import { showToast } from '../../../page-kit/dialogs'
import { icon } from '../../../page-kit/icons'
import { nameWidth } from '../../../page-kit/name-width'
import { type ClassPets, growthOf, type Pet, type PetRank } from '../../shared/pets'
import { petPicture } from '../pet-picture'
import { createPetDialogs } from './pet-dialogs'

/** Everybody's pet on one wall, with what can be done for it. */
export function createPets(pane: HTMLElement, { pupils }: { pupils: () => readonly Pupil[] }) {
  let classId = ''
  let isShown = false
  let known: ClassPets | undefined
  /** What stands instead of the pets. */
  let status = ''
  let hasFailed = false
  let showsRanking = false
  /** Whose pet jumps for joy. */
  let happy = ''
  let newest = 0
  const dialogs = createPetDialogs({ classId: () => classId, pupils, done: celebrate })

  async function celebrate(studentId: string) {
    happy = ''
    await load()
    happy = studentId
    draw()
  }

  /** The pets that are known stay on view until the answer comes. */
  async function load(): Promise<void> {
    const ticket = ++newest
    hasFailed = false
    status = classId ? '宠物积分同步中...' : '请先完成班级和登录信息初始化'
    draw()
    if (!classId) return
    const answer = await ask('get-student-pets', { classId }).catch((error) => failure(textForPeople(error) || '宠物积分加载失败'))
    if (ticket !== newest) return
    if (answer.success) known = answer.data
    else if (known?.pets.length) showToast(answer.message, { danger: true })
    status = answer.success ? '当前班级还没有宠物档案' : answer.message
    hasFailed = !answer.success
    draw()
  }

  function draw() {
    const { pets, ranking } = known ?? { pets: [], ranking: [] }
    const { summary } = known ?? { summary: { pets: 0, food: 0, leveledToday: 0, activeToday: 0 } }
    const figures = [
      ['宠物总数', summary.pets],
      ['累计喂养值', summary.food],
      ['今日升级', summary.leveledToday],
      ['今日活跃', summary.activeToday],
    ] as const
    const toggle = () => {
      showsRanking = !showsRanking
      draw()
    }
    render(
      html`
        <header class="card">
          <dl>${figures.map(([label, figure]) => html`<div><dt>${label}</dt><dd>${figure}</dd></div>`)}</dl>
          <button type="button" class="button soft" @click=${dialogs.shop}>${icon('gift')}宠物商店</button>
          <button type="button" class="button soft" @click=${dialogs.shop}>${icon('star')}积分兑换</button>
          <button type="button" class="button soft" aria-expanded=${showsRanking} @click=${toggle}>${icon('trophy')}${showsRanking ? '收起排行榜' : '展开排行榜'}</button>
        </header>
        <div class="wall scroll" role="region" aria-label="宠物卡片墙" tabindex="0">
          ${pets.length ? pets.map(drawPet) : drawEmpty()}
        </div>
        ${showsRanking ? drawRanking(ranking) : nothing}`,
      pane,
    )
  }

  function drawEmpty() {
    const again = html`<button type="button" class="button soft" @click=${load}>重新加载</button>`
    return html`<p class="empty card" role="status">${icon(hasFailed ? 'offline' : 'star')}<b>${status}</b>${hasFailed ? again : nothing}</p>`
  }

  function drawPet(pet: Pet) {
    const { studentId, studentName, name, stage, food, feedings, pointsSpent, canChange } = pet
    const growth = growthOf(pet)
    return html`<article class="pet card" ?data-happy=${studentId === happy} aria-label="${studentName}的${name}">
      <h3 style="--width: ${nameWidth(studentName)}"><span>${studentName}</span></h3>
      <span class="pill">第 ${stage} 阶</span>
      ${petPicture(pet)}
      <p class="pet-name"><b title=${name}>${name}</b><span>${food} 喂养值</span></p>
      <div class="growth" title="按累计喂养值显示总成长进度，满值 100%">
        <div class="progress"><i style="width: ${growth}%"></i></div><span>${growth}%</span>
      </div>
      <p class="figures"><span>喂养次数 ${feedings}</span><span>累计积分 ${pointsSpent}</span></p>
      <footer>
        <button type="button" class="feed" @click=${() => dialogs.feed(pet)}>喂养</button>
        <button type="button" ?disabled=${!canChange} title=${canChange ? '选择或更换宠物' : '宠物满级后才能重新选择'}
          @click=${() => dialogs.change(pet)}>选择</button>
        <button type="button" @click=${() => dialogs.rename(pet)}>改名</button>
      </footer>
    </article>`
  }

  function drawRanking(ranking: readonly PetRank[]) {
    return html`<aside class="ranking card">
      <header><h2>宠物排行榜</h2><p>自动同步当前班级的宠物成长结果</p></header>
      <ol class="list scroll">
        ${ranking.map(
          (entry, index) => html`<li>
            <b class="place">${index + 1}</b>${petPicture(entry)}
            <span class="grow"><b>${entry.studentName}</b><small>${entry.name} · 第 ${entry.stage} 阶</small></span>
            <span class="food">${entry.food}<small>喂养值</small></span>
          </li>`,
        )}
      </ol>
      ${ranking.length ? nothing : html`<p class="empty">${icon('trophy')}<b>当前班级还没有宠物排行数据</b></p>`}
    </aside>`
  }

  return {
    show(on: boolean) {
      isShown = on
      happy = ''
      if (on) void load()
    },
    refresh: async () => void (isShown && (await load())),
    /** Says whose pets these are now. */
    of(next: string) {
      if (next === classId) return
      classId = next
      known = undefined
      dialogs.close()
      if (isShown) void load()
    },
  }
}
