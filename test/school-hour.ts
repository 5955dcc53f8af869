import { readDateFrom } from '../browser-shell/read-date-from'

// Stands first in every test file. All programs of a test go by one clock, on which it is the same hour of a school day
// whenever the tests run: a bell that rings changes what a class sees.

const ahead = Number(process.env.CLOCK_AHEAD ?? 0)
const { now } = Date
if (ahead) readDateFrom(() => now() + ahead)
