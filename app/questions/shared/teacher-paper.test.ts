import assert from 'node:assert/strict'
import { test } from 'node:test'
import { paperView } from './teacher-paper'

test('a whole paper shows the choices of a question once, wherever the school has written them', () => {
  const options = [
    { key: 'A', text: '1<sup>2</sup>' },
    { key: 'B', text: 'a<b' },
  ]
  const shown = (question: object) => paperView({ questions: [{ options, ...question }] }).questions[0]?.html
  const choices = '<div>A．1<sup>2</sup></div><div>B．a&lt;b</div>'
  assert.equal(shown({ questionText: '10<sup>3</sup> 是' }), `10<sup>3</sup> 是${choices}`)
  assert.equal(shown({ questionHtml: '<p>选</p>' }), `<p>选</p>${choices}`)
  const printed = '<table><tr><td>A．1</td><td>B、2</td></tr></table>'
  assert.equal(shown({ questionHtml: printed }), printed)
  // In this sentence pupils have to find the mistake.
  const marked = '<p>He (A)go to (B)school.</p>'
  assert.equal(shown({ questionHtml: marked }), `${marked}${choices}`)
})
