import assert from 'node:assert/strict'
import { test } from 'node:test'
import { nameOfReceived, safeFileName } from './file-name'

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

test('a file that came has a name and an extension, wherever these are said', () => {
  const at = 'https://school.example/files/%E9%80%9A%E7%9F%A5.pdf?id=5'
  const cases: [given: [fileName: string, url: string, disposition?: string, type?: string], name: string][] = [
    [['春游.docx', at], '春游.docx'],
    [['%E6%98%A5%E6%B8%B8.docx', at], '春游.docx'],
    [['提高100%的练习.docx', at], '提高100%的练习.docx'],
    [['', at], '通知.pdf'],
    [['作业3.2', at], '作业3.2.pdf'],
    [['', '/download?id=5', `attachment; filename="x.doc"; filename*=UTF-8''%E6%98%A5%E6%B8%B8.doc`], '春游.doc'],
    [['春游', '/download/5', 'attachment; filename=trip.xlsx'], '春游.xlsx'],
    [['春游', '/download/5', undefined, 'video/mp4; codecs="avc1"'], '春游.mp4'],
    [['春游', '/download/5', 'inline', 'application/octet-stream'], '春游'],
    [['春游', '/download.ashx?id=5', undefined, 'application/pdf'], '春游.pdf'],
    // Headers come as bytes: here in UTF-8, and in the code of older servers.
    [['', '/download?id=5', 'attachment; filename="\xe6\x98\xa5\xe6\xb8\xb8.doc"'], '春游.doc'],
    [['', at, 'attachment; filename="\xb4\xba\xd3\xce.doc"'], '通知.pdf'],
  ]
  for (const [[fileName, url, disposition, type], name] of cases) {
    assert.equal(nameOfReceived({ fileName, url }, { 'content-disposition': disposition, 'content-type': type }), name)
  }
})
