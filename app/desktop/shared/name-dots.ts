/** The dots within long names, which look alike and are coded in many ways: for the brackets of a pattern. */
export const NAME_DOTS = '·•・．‧∙'
