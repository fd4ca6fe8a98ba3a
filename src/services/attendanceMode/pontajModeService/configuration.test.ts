/*
 * Checks how a worker's configuration is cleaned, merged, stored and told to listeners, and what
 * survives a new plan, a new sign-in or an early end of service. Some tests call the pure
 * functions of configRecord with plain records. The others run a PontajModeService against the
 * simulated phone, writing to the key-value storage beforehand and reading it back afterwards. The
 * network is disconnected throughout, so the settings seen come from storage, from the defaults or
 * from a record passed in by the test.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { getScopedPontajStorageKey, type PontajConfig, PontajModeService } from '.';
import { defaultConfig, mergeServerConfig, sanitizeConfig } from './configRecord';
import { ServerConfiguration } from './serverConfiguration';

const ana = { companyId: 'c1', workerId: 'ana', sessionGeneration: 3 };
/**
 * Made of the company, worker and sign-in number of ana above; the three have to change together.
 */
const KEY = '@pontaj_config:c1:ana:3';

/**
 * The start gives both the id and the span: policy('r1', 10) has the interval i10 from 10 to 20.
 * Another revision with another start is thus a different grant.
 */
const policy = (revision: string, start: number, workerId = 'ana') => ({
  version: 1 as const,
  purpose: 'attendance_only' as const,
  companyId: 'c1',
  workerId,
  revision,
  issuedAt: 1,
  validUntil: 1000,
  intervals: [
    {
      id: `i${start}`,
      projectId: 'p1',
      startTsUtc: start,
      endTsUtc: start + 10,
      source: 'published_schedule' as const,
    },
  ],
});

/**
 * Answers null for a missing key, which lets a test tell a removed configuration from a stored
 * one.
 */
const stored = async () => JSON.parse((await keyValue.getItem(KEY)) ?? 'null');

beforeAll(async () => {
  await sessionStoreStarted();
  phone.network.disconnect();
});
beforeEach(async () => {
  // Signs in anew each time, because some tests below change the sign-in in the shared store.
  signIn(ana);
  await keyValue.removeItem(KEY);
});

test('a stored value belongs to one company, worker and sign-in', () => {
  // Spaces around the worker's name must not lead to a second key for the same worker.
  expect(getScopedPontajStorageKey('@pontaj_config', ' w7 ')).toBe('@pontaj_config:c1:w7:3');
  expect(getScopedPontajStorageKey('@pontaj_config')).toBe(KEY);
  // With nobody signed in, fixed words take the places of the company and the sign-in.
  useAuthStore.setState({ user: null, workerId: null, sessionGeneration: null });
  expect(getScopedPontajStorageKey('@pontaj_config', 'w7')).toBe('@pontaj_config:company:w7:session');
});

// Each row holds a record and what is kept of it. 2000.5 is rounded to 2001 and then limited to
// 2000. The row that keeps nothing has a number as text, a word that is no mode, an undefined flag
// and an unknown field.
test.each<[object, object]>([
  [{ geofenceRadius: 10 }, { geofenceRadius: 20 }],
  [{ geofenceRadius: 2000.5 }, { geofenceRadius: 2000 }],
  [{ autoCheckoutGracePeriodMs: 0 }, { autoCheckoutGracePeriodMs: 1000 }],
  [{ maxShiftHours: 0.4 }, { maxShiftHours: 1 }],
  [{ autoCheckoutAfterMinutes: '60', mode: 'toString', requirePhoto: undefined, surprise: 1 }, {}],
  [
    { siteSnapshot: null, assignmentScopeCount: 1.5 },
    { siteSnapshot: null, assignmentScopeCount: 1.5 },
  ],
  [
    { siteSnapshot: [{ candidateId: 'a', name: 'A' }, { candidateId: 'b' }, null] },
    { siteSnapshot: [{ candidateId: 'a', name: 'A' }] },
  ],
  [
    { automationLifecycle: { kind: 'manual_only', blockedReasonCodes: ['x', 'runtime_authority_not_unified'] } },
    { automationLifecycle: { kind: 'manual_only', blockedReasonCodes: ['x'], runtimeAuthority: 'unified' } },
  ],
  [
    { privacyDutyStop: { workerId: 'ana' }, privacyPolicy: 'all' },
    { privacyDutyStop: { invalid: true }, privacyPolicy: null },
  ],
  [{ privacyDutyStop: undefined }, { privacyDutyStop: null }],
])('of %j is kept %j', (record, kept) => {
  expect(sanitizeConfig(record)).toEqual({ ...kept, runtimeAuthority: 'unified' });
});

test('whoever follows the settings hears of the stored ones while the server is still silent', async () => {
  await keyValue.setItem(KEY, JSON.stringify({ mode: 'semi_auto', privacyPolicy: policy('r1', 10) }));
  // This request never ends, so initialize may not be awaited here; the test waits for the
  // listener instead.
  jest.spyOn(ServerConfiguration.prototype, 'fetchServerConfig').mockReturnValueOnce(new Promise(() => {}));
  const service = new PontajModeService();
  const told = new Promise<unknown>((resolve) => service.onConfigChange(() => resolve(service.getConfig())));
  void service.initialize('ana');
  expect(await told).toMatchObject({ mode: 'semi_auto', runtimeConfigHydration: 'resolved' });
});

test('a server’s record leaves the worker’s end of duty and adds to what was allowed', () => {
  const dutyStop = { companyId: 'c1', workerId: 'ana', dutyId: null, stoppedAt: 5 };
  const current: PontajConfig = {
    ...defaultConfig(),
    privacyPolicy: policy('r1', 10),
    privacyDutyStop: dutyStop,
    privacyPolicyHistory: [policy('r0', 30, 'ion')],
  };
  // The null stop in this record must not lift the worker's own. r1 moves into the history because
  // r2 replaces it, and r0 drops out because it belongs to ion.
  const merged = mergeServerConfig(current, { privacyPolicy: policy('r2', 20), privacyDutyStop: null });
  expect(merged).toMatchObject({ privacyPolicy: { revision: 'r2' }, privacyDutyStop: dutyStop });
  expect(merged.privacyPolicyHistory).toEqual([policy('r1', 10)]);
  // Only the issue time differs, so this is the same grant and r2 must not enter the history.
  expect(
    mergeServerConfig(merged, { privacyPolicy: { ...policy('r2', 20), issuedAt: 2 } }).privacyPolicyHistory,
  ).toEqual([policy('r1', 10)]);
});

// Columns are the plan before, the plan after and the duty that the stop must name in the end. The
// worker stopped 'day', 10 to 50, at 30. Split into 10 to 20 and 25 to 50, the stop goes to the
// second part, which contains 30; a new shift from 40 to 90 doesn't contain it, so the stop still
// names 'day'.
test.each<[string, Record<string, [number, number]>, Record<string, [number, number]>, string]>([
  ['longer', { day: [10, 50] }, { longer: [10, 70] }, 'longer'],
  ['after they were withdrawn', {}, { again: [10, 50] }, 'again'],
  ['to later than he was there', { day: [10, 50] }, { later: [40, 90] }, 'day'],
  ['beside a later shift', { day: [10, 50], evening: [45, 90] }, { evening: [45, 90] }, 'day'],
  ['in two parts', { day: [10, 50] }, { first: [10, 20], second: [25, 50] }, 'second'],
  ['in two parts, the first under its old name', { day: [10, 50] }, { day: [10, 20], second: [25, 50] }, 'second'],
  ['in two parts, told from the last', { day: [10, 50] }, { second: [25, 50], first: [10, 20] }, 'second'],
  ['in parts of which one is yet to come', { day: [10, 50] }, { first: [10, 35], second: [40, 50] }, 'first'],
  ['with another duty beside them', { day: [10, 50] }, { day: [10, 50], other: [20, 60] }, 'day'],
  ['as one with a later shift', { day: [10, 50], evening: [45, 90] }, { whole: [10, 90] }, 'day'],
])('hours that a worker has ended by hand stay ended when the office plans them %s', (_, before, after, dutyId) => {
  // Each duty carries its own name as id and dutyId, and the joined names form the revision.
  const planned = (duties: Record<string, [number, number]>) => ({
    ...policy(Object.keys(duties).join(), 10),
    intervals: Object.entries(duties).map(([id, [startTsUtc, endTsUtc]]) => ({
      ...{ id, dutyId: id, projectId: 'p1', startTsUtc, endTsUtc, source: 'published_schedule' as const },
    })),
  });
  const current: PontajConfig = {
    ...defaultConfig(),
    privacyPolicy: planned(before),
    privacyDutyStop: { companyId: 'c1', workerId: 'ana', dutyId: 'day', stoppedAt: 30 },
    privacyPolicyHistory: [planned({ day: [10, 50] })],
  };
  expect(mergeServerConfig(current, { privacyPolicy: planned(after) }).privacyDutyStop).toMatchObject({ dutyId });
  // A record without a policy is no new plan, so the very same stop object stays.
  expect(mergeServerConfig(current, { mode: 'full_auto' }).privacyDutyStop).toBe(current.privacyDutyStop);
});

/**
 * The two shifts overlap from 1200 to 1230. A stop at 1210 lies in both, so its time alone can't
 * tell which shift was ended.
 */
const AM: [number, number] = [700, 1230];
const PM: [number, number] = [1200, 1730];

// The number is the time of the stop, and the plans follow in the order in which they arrive. In
// the row with an empty plan in the middle, the hours of 'am' must come from the history that the
// first merge has kept. In the last row the stop moves from am to am2 and then to am3.
test.each<[string, number, Record<string, [number, number]>[], string]>([
  [
    'both anew',
    1100,
    [
      { am: AM, pm: PM },
      { am2: AM, pm2: PM },
    ],
    'am2',
  ],
  [
    'both anew over lunch',
    1210,
    [
      { am: AM, pm: PM },
      { am2: AM, pm2: PM },
    ],
    'am2',
  ],
  ['both again', 1210, [{ am: AM, pm: PM }, {}, { am2: AM, pm2: PM }], 'am2'],
  ['the other one beside it', 1210, [{ am: AM }, { am2: AM, pm: PM }], 'am2'],
  ['it anew twice', 1100, [{ am: AM }, { am2: AM }, { am3: [700, 1300] }], 'am3'],
])(
  'of two shifts a day the one that a worker has ended stays ended when the office plans %s',
  (_, at, plans, dutyId) => {
    const [current, ...later] = plans.map((duties) => ({
      ...policy(Object.keys(duties).join(), 10),
      intervals: Object.entries(duties).map(([id, [startTsUtc, endTsUtc]]) => ({
        ...{ id, dutyId: id, projectId: 'p1', startTsUtc, endTsUtc, source: 'published_schedule' as const },
      })),
    }));
    const ended: PontajConfig = {
      ...defaultConfig(),
      privacyPolicy: current!,
      privacyDutyStop: { companyId: 'c1', workerId: 'ana', dutyId: 'am', stoppedAt: at },
    };
    // Each merge starts from the result of the one before, so a stop that has moved once must be
    // able to move again.
    const config = later.reduce((known, privacyPolicy) => mergeServerConfig(known, { privacyPolicy }), ended);
    expect(config.privacyDutyStop).toMatchObject({ dutyId });
  },
);

describe('a worker who ends the duty while the application still starts', () => {
  const dutyStop = { companyId: 'c1', workerId: 'ana', dutyId: null, stoppedAt: 5 };
  const inForce = { mode: 'semi_auto', privacyPolicy: policy('r1', 10), requirePhoto: true };
  // Runs after the outer beforeEach, which has just removed this key.
  beforeEach(() => keyValue.setItem(KEY, JSON.stringify(inForce)));

  // The change comes either before the service knows its worker or while the stored configuration
  // is still being read. In both orders it must be laid over the stored values, not over the
  // defaults.
  test.each<[string, (service: PontajModeService, change: () => Promise<void>) => Promise<unknown>]>([
    ['before anybody is served', (service, change) => change().then(() => service.initialize('ana'))],
    ['while the configuration is read', (service, change) => Promise.all([service.initialize('ana'), change()])],
  ])('%s keeps both the end of duty and the configuration', async (_, run) => {
    const service = new PontajModeService();
    await run(service, () => service.setConfig({ privacyDutyStop: dutyStop }));
    expect(service.getConfig()).toMatchObject({
      ...inForce,
      privacyDutyStop: dutyStop,
      runtimeConfigHydration: 'resolved',
    });
    // The storage is checked as well: had the stop been written together with defaults, the next
    // start would lose the mode and the policy.
    expect(await stored()).toMatchObject({ ...inForce, privacyDutyStop: dutyStop });
  });
});

// The names are worker and sign-in number, and the current sign-in is 3. A configuration of
// sign-in 2 without a stop ends the search, so the older stop of sign-in 1 is not brought back.
test.each<[string, Record<string, object>, object | null]>([
  ['his last sign-in', { 'ana:2': { dutyId: 'morning' }, 'ana:1': { dutyId: 'of yesterday' } }, { dutyId: 'morning' }],
  ['nobody else', { 'ion:2': { dutyId: 'morning' } }, null],
  ['no sign-in that left none', { 'ana:2': {}, 'ana:1': { dutyId: 'morning' } }, null],
  ['no duty without a name, or his next one would be forbidden', { 'ana:2': { dutyId: null } }, null],
])('a sign-in takes over the end of duty of %s', async (_, left, found) => {
  for (const [signIn, stop] of Object.entries(left)) {
    // An empty object means a configuration without a stop, whereas a dutyId of null means a stop
    // that names no duty.
    const privacyDutyStop = 'dutyId' in stop ? { companyId: 'c1', workerId: 'ana', stoppedAt: 5, ...stop } : null;
    await keyValue.setItem(`@pontaj_config:c1:${signIn}`, JSON.stringify({ mode: 'semi_auto', privacyDutyStop }));
  }
  const service = new PontajModeService();
  // Asked before initialize, so the stop has to be found without a started service; further down
  // both ways must give the same answer.
  const inBackground = await service.dutyStopUnder(null);
  await service.initialize('ana');
  const { mode, privacyDutyStop } = service.getConfig();
  // Only the stop passes to the new sign-in: the mode is the default one and not the stored
  // 'semi_auto'.
  expect({ mode, privacyDutyStop }).toEqual({
    mode: 'full_auto',
    privacyDutyStop: found && expect.objectContaining(found),
  });
  expect(inBackground).toEqual(privacyDutyStop);
  // The beforeEach clears only the key of sign-in 3, so these would reach later tests.
  await keyValue.multiRemove(Object.keys(left).map((signIn) => `@pontaj_config:c1:${signIn}`));
});

test('a damaged stored configuration is removed', async () => {
  // Cut off in the middle, so that it can't be parsed.
  await keyValue.setItem(KEY, '{"mode":');
  const service = new PontajModeService();
  await service.initialize('ana');
  expect(await stored()).toBeNull();
  expect(service.getConfig()).toMatchObject({ mode: 'full_auto', runtimeConfigHydration: 'unavailable' });
});

test('a change counts at once, is told once, and fails when the phone can’t keep it', async () => {
  const service = new PontajModeService();
  await service.initialize('ana');
  jest.spyOn(console, 'warn').mockImplementation();
  // Registered first, so its exception would keep the second listener from being told if the
  // service let it through.
  const told = jest.fn(() => {
    throw new Error('a broken listener');
  });
  const alsoTold = jest.fn();
  service.onConfigChange(told);
  const stop = service.onConfigChange(alsoTold);
  const storing = service.setConfig({ requireNotes: true });
  // Read before the write is awaited: the change counts in memory first.
  expect(service.getConfig().requireNotes).toBe(true);
  await storing;
  // The same value again is no change, so both listeners stay at one call.
  await service.setConfig({ requireNotes: true });
  expect([told, alsoTold].map((listener) => listener.mock.calls.length)).toEqual([1, 1]);

  stop();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'fail' }]);
  // The caller learns that the write failed, yet the new value stays in force in memory.
  await expect(service.setConfig({ requireNotes: false })).rejects.toThrow();
  phone.storage.setFaults([]);
  expect(service.getConfig().requireNotes).toBe(false);
  expect(alsoTold).toHaveBeenCalledTimes(1);
});

test('once the screens have gone, whoever clocks in by hand hears of it only if that is new', async () => {
  phone.permissions.set('notifications', 'granted');
  // With notices permitted and the application in the background, the absence of a notice means
  // that none was due.
  phone.application.setState('background');
  const post = jest.spyOn(getNotifications()!, 'post');
  const service = new PontajModeService();
  const change = async (mode: string) => {
    await keyValue.setItem(KEY, JSON.stringify({ mode }));
    await service.initialize('ana');
    await service.destroy();
    // Arrives after destroy. The stored record has no requireNotes before this, so waiting for it
    // proves that the new record was written, even where the mode was 'manual' already.
    service.applyServerConfig({ mode: 'manual', requireNotes: true });
    await until(async () => expect(await stored()).toMatchObject({ mode: 'manual', requireNotes: true }));
  };
  await change('manual');
  await change('manual');
  expect(post).not.toHaveBeenCalled();
  // Going from 'semi_auto' to 'manual' is news to the worker, so one notice is due; the two
  // changes before it left the mode as it was.
  await change('semi_auto');
  await until(() => expect(post).toHaveBeenCalledTimes(1));
  phone.application.setState('active');
});

test('a configuration names its owner only when all of him is known', async () => {
  const service = new PontajModeService();
  const ownerAfter = async (sessionGeneration: number | null) => {
    // Without a sign-in number the owner is incomplete, and the configuration must name none
    // rather than a part of him.
    useAuthStore.setState({ sessionGeneration });
    await service.initialize('ana');
    return service.getConfig().runtimeOwner;
  };
  expect(await ownerAfter(null)).toBeNull();
  expect(await ownerAfter(4)).toMatchObject({ ...ana, sessionGeneration: 4 });
});

test('the end of a worker’s service ends a start under way, too', async () => {
  await keyValue.setItem(KEY, JSON.stringify({ mode: 'manual' }));
  const service = new PontajModeService();
  const starting = service.initialize('ana');
  // Called while initialize is still under way. The stored mode 'manual' must not appear once that
  // start finishes, or a worker's settings would return after the end of his service.
  await service.destroy();
  await starting;
  expect(service.getConfig()).toMatchObject({ mode: 'full_auto', runtimeConfigHydration: 'unresolved' });
  // An ended service can be started again and then reads the stored mode.
  await service.initialize('ana');
  expect(service.getConfig().mode).toBe('manual');
});
