// Times and plans, roster and statuses, and leaves of the class's attendance: plain functions of plain data, the same for
// pages and the main process.

export * from './attendance-plans'
export * from './attendance-roster'
export * from './leave-details'
