import type { Ground } from '../ground'

const SUBJECTS = ['语文', '数学', '英语']

/** What the school offers for a class to practise with. */
export function dailyPractice({ snapshots }: Ground) {
  snapshots({
    dailyCatalog: () => ({
      data: {
        suggestedGrade: '三年级',
        grades: [{ value: '三年级', count: 60, total: 72 }],
        subjects: SUBJECTS.map((value) => ({ value, count: 20, total: 24 })),
        availability: SUBJECTS.map((value) => ({ value, grade: '三年级', subject: value, count: 20, total: 24 })),
        knowledgePoints: [{ value: '两位数乘法', grade: '三年级', subject: '数学', count: 12, total: 12 }],
        difficulties: [{ value: 'easy' }, { value: 'medium' }, { value: 'hard' }],
      },
    }),
  })
}
