/** Where a line ends in a text, with its markup or without. */
export const LINE_END = /\n|<br[^<>]*>|<\/p>\s*<p(?:\s[^<>]*)?>/i

/**
 * The formulas in a question, with or without delimiters, and dollar signs behind a backslash. Prices are none: what begins with a
 * digit does not end before one, as in `$5/$6`, and nothing ends at a dollar sign that begins something itself, as in
 * `$5 for a $2 pen`. One that ended too late would turn all formulas behind it inside out. Without delimiters stand equations in
 * lines, and the fractions, roots and boxes of banks and models that give only a result, as `4\sqrt{3}`.
 */
export const FORMULAS =
  /\\\((.*?)\\\)|\\\[(.*?)\\\]|\$\$(.*?)\$\$|\$((?:\\.|[^$\\\r\n])+)(?:(?<!\s)\$(?:(?!\d)|(?<=\$\D[^$]*\$))|(?<=\s)\$(?!\s*\d|[\w\\([{|+-]))|(\\begin\{((?!tabular)[^{}]+)\}.*?\\end\{\6\})|(\\(?:[cdt]?frac|sqrt|boxed)(?![a-zA-Z])(?:[\w+\-*/=^()|']|\\[a-zA-Z]+|\[[^[\]]*\]| *\{(?:[^{}]|\{(?:[^{}]|\{[^{}]*\})*\})*\})+)|\\\$/gs

/** Formula editors write equations in several lines, which are no lines of the text around them. */
export const joinFormulaLines = (text: string): string =>
  text.includes('\\end{') ? text.replace(/\\begin\{([^{}]+)\}[^$]*?\\end\{\1\}/g, inOneLine) : text

/** The same for formulas that stand alone between lines of their own, for a page that breaks lines where the text does. */
export const joinDisplayLines = (text: string): string =>
  joinFormulaLines(text).replace(/\$\$[^$]*\$\$|\\\[(?:(?!\\[[\]])[^$])*\\\]/g, inOneLine)

const inOneLine = (equations: string) => {
  const lines = equations.split(LINE_END).map((line) => line.trim())
  return lines.filter(Boolean).join(' ')
}
