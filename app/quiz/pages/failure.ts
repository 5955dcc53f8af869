import { textForPeople } from '../../desktop/shared/outcome'

export const FAILED = '操作失败，请重试'

/** What people read of something that went wrong. */
export const textOf = (error: unknown) => textForPeople(error) || FAILED
