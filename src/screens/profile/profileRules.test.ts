/*
 * Checks the plain rules behind the profile: which monthly figures may be shown, what explains
 * them, when they are stacked and what is said of the maps. `totals` starts from a complete month
 * that was read online, and a case changes only what it is about.
 */
import { monthTotals, mustStackTotals, offlineMapsDetail, offlineMapsMessage } from './profileRules';

const MONTH = { monthHours: 12, daysWorkedThisMonth: 2, hoursCompleteness: 'complete' } as const;
const totals = (change: Partial<Parameters<typeof monthTotals>[0]>) =>
  monthTotals({ stats: MONTH, status: 'ok', state: 'ready', isOnline: true, ...change });

test('a whole month gives its totals and a level', () => {
  // MONTH has no streak, which counts as 0 and leaves 20 points. The streak of 2 below raises them
  // to 120.
  const level = { level: 2, xp: 20, nextLevelXp: 300 };
  expect(totals({})).toMatchObject({ hours: '12h 0m', days: '2', level, notice: null });
  expect(totals({ stats: { ...MONTH, streak: 2 } }).level).toMatchObject({ xp: 120 });
});

// The three expected values are hours, days and `isPartial`. In the first row the zero hours of a
// partial month are hidden, while its 2 days are shown. In the second the ended session drops the
// figures, and `isPartial` with them.
test.each([
  [{ monthHours: 0, hoursCompleteness: 'partial' }, 'ok', ['—', '2', true]],
  [{ hoursCompleteness: 'partial' }, 'revoked', ['—', '—', false]],
  [{ monthHours: Number.NaN }, 'ok', ['—', '2', false]],
  [{ daysWorkedThisMonth: 2.5 }, 'ok', ['12h 0m', '—', false]],
] as const)('%j under the status %s shows no figure that is unsure, and no level', (change, status, shown) => {
  const { hours, days, isPartial, level } = totals({ stats: { ...MONTH, ...change }, status });
  expect([hours, days, isPartial, level]).toEqual([...shown, null]);
});

test.each<[Parameters<typeof totals>[0], string]>([
  [{ status: 'expired', isOnline: false }, 'Sesiunea nu mai permite'],
  [{ isOnline: false, state: 'loading' }, 'ultimul total primit'],
  [{ isOnline: false, stats: null }, 'Fără internet. Totalul de pe server nu este disponibil;'],
  [{ state: 'loading' }, 'Se actualizează'],
  [{ state: 'loading', stats: undefined }, 'Se citește'],
  [{ stats: null }, 'nu este disponibil acum'],
])('%j is explained', (change, words) => {
  expect(totals(change).notice).toContain(words);
});

test('large letters put the totals one above the other', () => {
  // (324 - 3) / 2 - 24 leaves 136.5 points. At scale 1 that is above 96, at 1.5 it comes to 91 and
  // is too narrow.
  expect([mustStackTotals(324, 1), mustStackTotals(324, 1.5)]).toEqual([false, true]);
});

test('the maps say what the phone holds, and are not called up to date after a failure', () => {
  const detail = (zones: number, bytes: number) => offlineMapsDetail(zones, bytes, (text) => text);
  expect([detail(0, 9e6), detail(1, 0), detail(3, 2.6e6)]).toEqual([undefined, '1 zonă', '3 zone · 3 MB']);
  const nothing = { created: [], deleted: [], failed: [] };
  expect(offlineMapsMessage(nothing)).toContain('la zi');
  expect(offlineMapsMessage({ ...nothing, skipped: true, reason: 'metered' })).toContain('doar pe WiFi');
  // A failed zone outweighs the empty `created` and reads the same as having no result.
  expect(offlineMapsMessage({ ...nothing, failed: ['titan'] })).toBe(offlineMapsMessage(undefined));
});
