import assert from 'node:assert/strict'
import { test } from 'node:test'
import { safeFileName } from './file-name'

test('a name from outside becomes one plain file name', () => {
  const names = {
    '语文 作业.docx': '语文 作业.docx',
    '../../.bashrc': '.bashrc',
    '..\\..\\Start Menu\\a.bat': 'a.bat',
    'C:\\Windows\\b.txt': 'b.txt',
    'C:evil.txt': 'Cevil.txt',
    'a.txt:hidden.exe': 'a.txthidden.exe',
    'photo\u202egnp.exe': 'photognp.exe',
    'con.txt': '_con.txt',
    'a.txt. . ': 'a.txt',
    '..': '',
    '.. /': '',
    '/': '',
    [`${'长'.repeat(300)}.pdf`]: `${'长'.repeat(116)}.pdf`,
  }
  for (const [given, safe] of Object.entries(names)) assert.equal(safeFileName(given, 'win32'), safe, given)
  assert.equal(safeFileName(`${'长'.repeat(300)}.pdf`, 'linux'), `${'长'.repeat(78)}.pdf`)

  const start = process.cpuUsage()
  safeFileName(`${'.'.repeat(100_000)}pdf`, 'linux')
  assert.ok(process.cpuUsage(start).user < 1e6, 'no name keeps the client busy')
})
