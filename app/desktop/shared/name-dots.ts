/** The dots within long names, which look alike and are coded in many ways: for the brackets of a pattern. */
export const MIDDLE_DOTS = '·•・･‧∙⋅'
/** The same for texts that are names alone, in which some registers have a full stop instead. */
export const NAME_DOTS = `${MIDDLE_DOTS}．.`
