export interface Teacher {
  id: number
  name: string
  subject: string
  avatar: string
}

export interface SchoolClass {
  id: number
  name: string
  grade: string
  /** What is typed on the classroom's keypad. */
  passPhrase: string
}

export const SCHOOL = { id: 12, name: '实验小学' }

export const HEAD_TEACHER: Teacher = { id: 1001, name: '李文静', subject: '语文', avatar: '/uploads/avatars/li.png' }

export const sampleClasses = (): SchoolClass[] => [
  { id: 302, name: '三年级二班', grade: '三年级', passPhrase: '302188' },
  { id: 303, name: '三年级三班', grade: '三年级', passPhrase: '303188' },
]
