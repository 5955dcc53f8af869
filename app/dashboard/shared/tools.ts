/** The page that shows each tool of the main window. Whoever opens a tool names it by these ids. */
export const toolsMap = {
  welcome: 'welcome',
  home: 'broadcast-home',
  aiGrading: 'paper-grading-embed',
  classroomLauncher: 'classroom-launcher',
  exam: 'exam-display',
  homework: 'homework',
  attendance: 'attendance',
  violations: 'violations',
  points: 'points',
  quiz: 'quiz-full',
  dailyQuestion: 'daily-question',
  dataCollection: 'data-collection-hub',
  schedule: 'electronic-schedule',
  duty: 'duty-schedule',
  seats: 'seat-display',
  cadres: 'class-cadres',
  contact: 'contact-teacher',
  ai: 'ai-assistant',
  settings: 'settings',
} as const

export type ToolId = keyof typeof toolsMap
