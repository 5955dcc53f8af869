/** The commands of school formulas. What draws formulas knows them all, and more. */
export const TEX_COMMANDS = (
  'frac dfrac tfrac cfrac sqrt binom overline underline widehat widetilde hat bar vec dot ddot tilde overrightarrow overleftarrow overparen ' +
  'wideparen overarc overset underset stackrel overbrace underbrace xrightarrow xleftarrow xrightleftharpoons ce ' +
  'text textbf textit textrm mbox mathrm mathbf mathit mathbb mathcal mathscr mathfrak mathsf boldsymbol bm operatorname rm bf it ' +
  'displaystyle textstyle limits nolimits quad qquad ' +
  'alpha beta gamma delta epsilon varepsilon zeta eta theta vartheta iota kappa lambda mu nu xi pi rho sigma tau upsilon phi varphi chi psi omega ' +
  'Gamma Delta Theta Lambda Xi Pi Sigma Upsilon Phi Psi Omega ' +
  'times div cdot pm mp ast star circ bullet oplus otimes odot le leq leqslant ge geq geqslant ne neq lt gt ll gg approx equiv sim simeq cong propto ' +
  'in notin ni subset subseteq subsetneq subsetneqq supset supseteq cup cap setminus complement emptyset varnothing forall exists nexists neg lnot land wedge lor vee ' +
  'angle triangle square parallel nparallel perp parallelogram because therefore backsim prime degree infty partial nabla Re Im ell hbar ' +
  'to rightarrow leftarrow Rightarrow Leftarrow leftrightarrow Leftrightarrow longrightarrow rightleftharpoons uparrow downarrow nearrow searrow mapsto iff ' +
  'sum prod int iint iiint oint lim max min sup inf sin cos tan cot sec csc arcsin arccos arctan sinh cosh tanh log ln lg exp det dim gcd ' +
  'ldots cdots vdots ddots dots mid vert lvert rvert Vert lVert rVert lbrace rbrace langle rangle lfloor rfloor lceil rceil'
).split(' ')
const ENVIRONMENTS = /^(?:array|cases|aligned|gathered|[bpvV]?matrix)$/

/**
 * Whether a formula can surely be drawn: all its commands are known, and everything that begins in it ends. Some banks write what
 * only their own editor reads.
 */
export function isDrawable(tex: string): boolean {
  const ends: string[] = []
  for (const [sign, command, name = ''] of tex.matchAll(/\\(?:(begin|end)\s*\{([^{}]*)\}|[a-zA-Z]+|[\s\S]?)|[{}]/g)) {
    if (sign === '{' || sign === '\\left') ends.push(sign === '{' ? '}' : '\\right')
    else if (command === 'begin' && ENVIRONMENTS.test(name)) ends.push(name)
    else if (sign === '}' || sign === '\\right' || command === 'end') {
      if (ends.pop() !== (name || sign)) return false
    } else if (sign === '\\' || (/^\\[a-z]/i.test(sign) && !TEX_COMMANDS.includes(sign.slice(1)))) return false
  }
  return !ends.length
}
