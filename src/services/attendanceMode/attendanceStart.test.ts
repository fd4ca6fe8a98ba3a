/*
 * Runs `resolveAttendanceStart` over a table of settings and consent values and compares the start
 * it returns. The rows after the first change one thing in a fully automatic setup.
 */
import { resolveAttendanceStart } from './attendanceStart';

type Config = Parameters<typeof resolveAttendanceStart>[0];
/**
 * Hydration must be 'resolved' here: with any other value an accepted consent gives null before
 * the mode is looked at.
 */
const automatic = { mode: 'full_auto', runtimeConfigHydration: 'resolved' } as const;

test.each<[name: string, Config, consent: boolean | null, start: string | null]>([
  ['automatic attendance', automatic, true, 'alone'],
  ['a choice for attendance by hand, whatever the company has set', automatic, false, 'by_hand'],
  ['no choice yet', automatic, null, null],
  ['settings that are only assumed', { ...automatic, runtimeConfigHydration: 'unresolved' }, true, null],
  [
    'boundaries that are not set up',
    { ...automatic, automationLifecycle: { kind: 'manual_only' } as never },
    true,
    'by_hand',
  ],
  ['a company that asks for the button', { ...automatic, mode: 'manual' }, true, 'by_hand'],
  ['the button, with the phone standing by', { ...automatic, mode: 'semi_auto' }, true, 'backed_up'],
])('who begins a visit with %s', (_name, config, consent, start) => {
  expect(resolveAttendanceStart(config, consent)).toBe(start);
});
