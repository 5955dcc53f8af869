/** How the school's models answer. */
export const ANSWERS = {
  json: '按要求回答',
  fence: '放在代码框里',
  words: '用大白话',
  late: '想得太久',
  refuses: '不肯回答',
  fails: '说到一半出错',
  cut: '说到一半断线',
  silent: '什么也没说',
} as const
