/*
 * Checks the privacy answers through the public index, against a mode service in memory and, in
 * most tests, a simulated phone with its native core. A test publishes hours, moves the clock,
 * hands the core's permission over and then asks what may be sensed, kept or ended. The held
 * permission and the memory of days already asked for live in modules and outlast a single test.
 * The order of the tests and the far-off hours that some of them use therefore matter.
 */
import '@simulator/testing/coreOnBoard';
import {
  HOUR,
  MINUTE,
  MORNING,
  PhoneWithCore,
  SITE_A,
  SITE_B,
  WORKER,
  workerConfiguration,
} from '@simulator/testing/attendanceCore';
import type { AttendancePrivacyInterval, PrivacySensingPermission } from '#platform/attendanceCore';
import { useAuthStore } from '@/store/authStore';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { replaceAttendanceCorePartners } from '../partners';
import {
  CONTINUATION_RULE,
  ModeServiceInMemory,
  onBoard,
  publishedPolicy,
  sessionStoreStarted,
  signIn,
  signOut,
} from '../testing';
import {
  acceptAttendanceSensingPermission,
  createDutyStop,
  ensureAttendanceCaptureHistory,
  getAttendanceCaptureEligibility,
  getAttendanceCaptureRangeEligibility,
  getAttendanceLocalCaptureEligibility,
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
  hasModelTrainingAuthorization,
  subscribeAttendanceSensingPrivacy,
} from '.';

let modeService: ModeServiceInMemory;

/**
 * Hours are counted from MORNING, so at(1) to at(9) is the usual working day and a negative count
 * reaches into the days before.
 */
const at = (hours: number) => MORNING + hours * HOUR;
const WORKDAY = [{ from: at(1), to: at(9) }];
const owned = { companyId: WORKER.companyId, workerId: WORKER.workerId, revision: 'policy-1' };
/**
 * refuse() gives these nulls when a question is turned down before the policy is read; a refusal
 * by the policy itself still carries the owner and the revision, as in owned.
 */
const unowned = { companyId: null, workerId: null, revision: null };

beforeAll(sessionStoreStarted);

beforeEach(async () => {
  jest.useFakeTimers({ now: MORNING });
  // A fresh service for each test, since some tests replace its getConfig or clear its listeners.
  modeService = new ModeServiceInMemory();
  replaceAttendanceCorePartners({ pontajModeService: modeService });
  await modeService.setConfig({ privacyPolicy: publishedPolicy(WORKDAY) });
  signIn();
});
afterEach(() => jest.useRealTimers());

/** A worker whose hours the core knows, with a session open at site A when the day has begun. */
async function atWork(hours = WORKDAY, change = {}): Promise<PhoneWithCore> {
  const phone = new PhoneWithCore();
  // With the phone on board the privacy clock follows phone.now, so tests with a core move that
  // one.
  onBoard.phone = phone;
  phone.learnServerTime();
  await phone.module.configure({ ...workerConfiguration(hours), ...change }, [SITE_A, SITE_B]);
  await phone.module.enableAuto();
  phone.place = SITE_A;
  // Ten minutes into the hours: late enough for a permission cut to one minute to have run out,
  // and early enough to leave nearly the whole day ahead.
  phone.passUntil(at(1) + 10 * MINUTE);
  // Eligibility knows no more of the core than what was handed over. Without this line the
  // permission held from an earlier test could still decide.
  acceptAttendanceSensingPermission((await phone.module.getUiProjection()).privacySensingPermission);
  return phone;
}

describe('without a native core', () => {
  it('takes the server’s time as soon as it is known, and the phone’s until then', () => {
    expect(getAttendancePrivacyNow()).toBe(MORNING);
    const isKnown = jest.spyOn(serverTimeOffsetService, 'hasAnchor').mockReturnValue(true);
    jest.spyOn(serverTimeOffsetService, 'correctedNow').mockReturnValue(at(2));
    expect(getAttendancePrivacyNow()).toBe(at(2));
    // A server clock that throws counts as one that is not known: attempt() swallows the error and
    // the phone's own time is taken.
    isKnown.mockImplementation(() => {
      throw new Error('broken');
    });
    expect(getAttendancePrivacyNow()).toBe(MORNING);
    jest.restoreAllMocks();
  });

  it('senses from the first instant of the published hours to the last, and never after', () => {
    // The window includes its start and excludes its end, so one millisecond on either side of
    // each bound shows which way it falls.
    const reasons = [at(1) - 1, at(1), at(9) - 1, at(9)].map((now) => {
      jest.setSystemTime(now);
      return getAttendanceSensingEligibility().reason;
    });
    expect(reasons).toEqual(['outside_authorized_window', 'eligible', 'eligible', 'outside_authorized_window']);
  });

  it.each<[string, () => unknown, object, object]>([
    ['nobody is signed in', signOut, {}, { reason: 'owner_unavailable', ...unowned }],
    ['another worker is meant', () => 0, { workerId: 'ion' }, { reason: 'owner_mismatch', ...unowned }],
    [
      'the worker refused tracking',
      () => useAuthStore.setState({ trackingConsentAccepted: false }),
      {},
      { reason: 'consent_unavailable', ...unowned },
    ],
    [
      'the configuration can’t be read',
      () => {
        // The error is thrown inside answer(), whose catch turns it into a refusal. A caller thus
        // never has to handle a broken configuration itself.
        modeService.getConfig = () => {
          throw new Error('broken');
        };
      },
      {},
      { reason: 'policy_unavailable', ...unowned },
    ],
  ])('senses nothing when %s', (_case, arrange, scope, expected) => {
    jest.setSystemTime(at(2));
    arrange();
    expect(getAttendanceSensingEligibility(scope)).toMatchObject({ allowed: false, interval: null, ...expected });
  });
});

describe('with the core’s own word', () => {
  it('senses a worker with an open session to the exact end of the hours', async () => {
    const phone = await atWork();
    const answers = [at(9) - 1, at(9)].map((instant) => {
      phone.now = instant;
      return getAttendanceSensingEligibility({ projectId: SITE_A.id });
    });
    expect(answers).toMatchObject([
      { allowed: true, cutoffAt: at(9), ...owned },
      { allowed: false, reason: 'outside_authorized_window', ...owned },
    ]);
  });

  it('senses nothing while no time can be trusted, and keeps nothing of that time', async () => {
    const phone = await atWork();
    // A restart leaves the core without a time that it trusts. The privacy clock is then NaN, not
    // the phone's time, and a question about now is refused.
    phone.switchOffAndOn(MINUTE);
    expect(getAttendancePrivacyNow()).toBeNaN();
    expect(getAttendanceSensingEligibility().reason).toBe('policy_unavailable');
    expect(getAttendanceCaptureEligibility({ at: getAttendancePrivacyNow() }).reason).toBe('policy_unavailable');
    // The hour of capture is passed in and the clock is not read for it, so data stamped at hour 2
    // stays allowed after the restart.
    expect(getAttendanceCaptureEligibility({ at: at(2) }).allowed).toBe(true);
  });

  // The last column is the answer that remains. The core's refusal counts when it names this
  // worker, this policy revision and this project or no project at all; otherwise the published
  // hours stand. The shorter time ends at one minute past the start, nine minutes before the
  // moment asked about. Whatever is not exactly true counts as a refusal.
  it.each<[string, Partial<PrivacySensingPermission>, boolean]>([
    ['forbids', { allowed: false }, false],
    ['forbids every project', { allowed: false, projectId: null }, false],
    ['forbids under an older policy', { allowed: false, policyRevision: 'policy-0' }, true],
    ['forbids another worker', { allowed: false, workerId: 'ion' }, true],
    ['forbids another project', { allowed: false, projectId: 'p-b' }, true],
    ['allows a shorter time', { endTsUtc: at(1) + MINUTE }, false],
    ['answers something unclear', { allowed: 'yes' as never }, false],
  ])('follows it when it %s', async (_case, change, isAllowed) => {
    const phone = await atWork();
    const { privacySensingPermission } = await phone.module.getUiProjection();
    expect(getAttendanceSensingEligibility({ projectId: SITE_A.id }).allowed).toBe(true);
    // The change keeps evaluatedElapsedMs as it was. An equal time is accepted, so the altered
    // permission replaces the one from atWork.
    acceptAttendanceSensingPermission({ ...privacySensingPermission, ...change });
    expect(getAttendanceSensingEligibility({ projectId: SITE_A.id }).allowed).toBe(isAllowed);
  });

  it('passes over an evaluation that arrives late', async () => {
    const phone = await atWork();
    const { privacySensingPermission } = await phone.module.getUiProjection();
    const elapsedMs = privacySensingPermission!.evaluatedElapsedMs!;
    const forbidden = { ...privacySensingPermission, allowed: false };
    // One millisecond older than the evaluation already held, so it is dropped and the worker
    // stays allowed. The same refusal with an equal time is taken below.
    acceptAttendanceSensingPermission({ ...forbidden, evaluatedElapsedMs: elapsedMs - 1 });
    expect(getAttendanceSensingEligibility().allowed).toBe(true);
    acceptAttendanceSensingPermission({ ...forbidden, evaluatedElapsedMs: elapsedMs });
    expect(getAttendanceSensingEligibility().allowed).toBe(false);
  });
});

// Before the tests that reach later hours: an evaluation older than the last one counts as late.
it('tells of everything that may change an answer, until it is stopped', async () => {
  const phone = await atWork();
  const listener = jest.fn();
  // Taking the calls out empties the list, so each count covers what was heard since the count
  // before.
  const heard = () => listener.mock.calls.splice(0).length;
  const stop = subscribeAttendanceSensingPrivacy(listener);

  const { privacySensingPermission } = await phone.module.getUiProjection();
  // Only the time of evaluation differs, and isSameDecision leaves that out: nobody is told.
  acceptAttendanceSensingPermission({ ...privacySensingPermission, evaluatedAt: 5 });
  expect(heard()).toBe(0);
  phone.passUntil(at(9) + MINUTE);
  expect(heard()).toBe(1);

  modeService.listeners.clear(); // As the mode service does at a sign-out.
  signOut();
  expect(heard()).toBe(1);
  // Although the service's listeners were cleared before the sign-out, this change must still be
  // heard, so the subscription has to be in place again by now.
  await modeService.setConfig({ privacyPolicy: null });
  expect(heard()).toBe(1);

  stop();
  signIn();
  await modeService.setConfig({ privacyPolicy: null });
  acceptAttendanceSensingPermission(null);
  // After the stop neither a sign-in, a configuration nor a permission is heard, and no listener
  // is left behind on the mode service.
  expect([heard(), modeService.listeners.size]).toEqual([0, 0]);
});

describe('a duty that goes on after its hours', () => {
  const policy = { ...publishedPolicy(WORKDAY), continuationRules: [CONTINUATION_RULE] };

  async function goOn(): Promise<PhoneWithCore> {
    await modeService.setConfig({ privacyPolicy: policy });
    const phone = await atWork(WORKDAY, { privacyPolicy: policy });
    // The worker confirms half an hour before the end, while the published hours still run. A
    // minute past hour 9 they no longer cover the moment, and the answer has to come from
    // resolveContinuationGrant.
    phone.passUntil(at(8) + 30 * MINUTE);
    const { episodeId } = (await phone.module.getAttendanceContinuationState!())!;
    await phone.module.confirmAttendanceContinuation!({
      ...CONTINUATION_RULE,
      ...WORKER,
      episodeId: episodeId!,
      operationId: 'op-1',
      idempotencyKey: 'duty-continuation:op-1',
    });
    phone.passUntil(at(9) + MINUTE);
    // Replaces the permission that atWork handed over early in the day, before the worker had
    // confirmed anything.
    acceptAttendanceSensingPermission((await phone.module.getUiProjection()).privacySensingPermission);
    return phone;
  }

  it('is sensed as long as the company’s rule lets it, once the core has the worker’s word', async () => {
    const phone = await goOn();
    const [during, after] = [phone.now, at(11)].map((instant) => {
      phone.now = instant;
      return getAttendanceSensingEligibility();
    });
    // The new interval begins where the planned hours end, at 9, and runs to the rule's latest end
    // at 11, which is also the cutoff. At 11 sharp the grant is null and the policy's own refusal
    // comes through.
    expect(during).toMatchObject({
      allowed: true,
      cutoffAt: at(11),
      interval: { startTsUtc: at(9), endTsUtc: at(11), dutyId: 'duty-0', continuationOperationId: 'op-1' },
    });
    expect(after!.reason).toBe('outside_authorized_window');
  });

  it.each<[string, () => Promise<unknown>]>([
    [
      'the worker stops',
      () => modeService.setConfig({ privacyDutyStop: { ...WORKER, dutyId: 'duty-0', stoppedAt: at(9) } }),
    ],
    ['the company takes the rule back', () => modeService.setConfig({ privacyPolicy: publishedPolicy(WORKDAY) })],
    [
      'the server published another confirmation for it',
      () => {
        // The id belongs to op-1 but the operation is op-2. For a permission with this interval id
        // resolveContinuationGrant finds two confirmations that disagree and returns null.
        const published: AttendancePrivacyInterval = {
          id: 'continuation:op-1',
          dutyId: 'duty-0',
          projectId: SITE_A.id,
          startTsUtc: at(9),
          endTsUtc: at(11),
          source: 'authorized_extension',
          continuationOperationId: 'op-2',
        };
        return modeService.setConfig({
          privacyPolicy: { ...policy, intervals: [...policy.intervals, published] },
        });
      },
    ],
  ])('is no longer sensed when %s', async (_case, change) => {
    await goOn();
    // Shows that sensing was allowed just before, so the refusal that follows comes from the
    // change.
    expect(getAttendanceSensingEligibility().allowed).toBe(true);
    await change();
    expect(getAttendanceSensingEligibility().allowed).toBe(false);
  });
});

it('does not forbid the first published hours to who has ended a day before them', async () => {
  // There are no hours to find, and with the configuration resolved the core is not asked either.
  // The stop therefore names 'unpublished', which matches none of the duties published next.
  await modeService.setConfig({ privacyPolicy: publishedPolicy([]), runtimeConfigHydration: 'resolved' });
  const privacyDutyStop = createDutyStop();
  await modeService.setConfig({ privacyDutyStop, privacyPolicy: publishedPolicy(WORKDAY) });
  const phone = await atWork(WORKDAY, { privacyDutyStop });
  expect((await phone.module.getUiProjection()).activeSession).toMatchObject({ projectId: SITE_A.id });
  expect(getAttendanceSensingEligibility()).toMatchObject({ allowed: true });
});

it('ends the duty of the site that the worker leaves late, not one that began after it elsewhere', async () => {
  const policy = publishedPolicy([...WORKDAY, { from: at(3), to: at(5) }]);
  // Leaves duty-0 at site A and duty-1 away from it. Duty-1 began later, so a search that ignored
  // the site would end it for both visits.
  const intervals = policy.intervals.filter(
    ({ dutyId, projectId }) => (dutyId === 'duty-0') === (projectId === SITE_A.id),
  );
  await modeService.setConfig({ privacyPolicy: { ...policy, intervals } });
  (await atWork()).passUntil(at(10));
  expect(createDutyStop({ projectId: SITE_A.id })).toMatchObject({ dutyId: 'duty-0' });
  expect(createDutyStop({ projectId: SITE_B.id })).toMatchObject({ dutyId: 'duty-1' });
});

// At 7.2 the afternoon duty, begun at 6, is 72 minutes old, less than the 90 within which a late
// finish is considered; at 8 it is 120 minutes old and is ended itself. Within that time the
// check-in decides: hour 1 lies before the morning's end at 5, hour 5.5 does not.
it.each<[string, { from: number; now: number; ended: string; ahead?: number }]>([
  ['who ends his morning a little late', { from: 1, now: 7.2, ended: 'duty-0' }],
  ['who does so by a clock that is hours ahead', { from: 1, now: 7.2, ended: 'duty-0', ahead: 5 }],
  ['who has stayed from the morning on', { from: 1, now: 8, ended: 'duty-1' }],
  ['who has come early for the afternoon', { from: 5.5, now: 7.2, ended: 'duty-1' }],
])('%s ends the duty that he speaks of', async (_case, { from, now, ended, ahead = 0 }) => {
  const hours = [
    { from: at(1), to: at(5) },
    { from: at(6), to: at(10) },
  ];
  await modeService.setConfig({ privacyPolicy: publishedPolicy(hours) });
  (await atWork(hours)).passUntil(at(now));
  // A clock five hours ahead records a check-in at hour 1 as hour 6, and the offset of minus five
  // hours brings it back. Taken as recorded, 6 would lie after the morning's end and duty-1 would
  // be ended.
  const visit = { projectId: SITE_A.id, checkInTime: at(from + ahead), clockOffsetMs: -ahead * HOUR };
  expect(createDutyStop(visit)).toMatchObject({ dutyId: ended });
});

// Each case would pick the replaced duty by a different way. Hours from 2 to 9 began last and
// still run, so they would come first. Hours from 2 to 3 also began last but are over, and one
// that still runs is preferred. Hours from 0 to 9 would pass for the earlier duty of a late
// finish, as the new one is just 60 minutes old at hour 2.
it.each([
  ['began later, when the phone has been switched off', { from: 2, to: 9, now: 4, isSwitchedOff: true }],
  ['are over, when the phone has been switched off', { from: 2, to: 3, now: 4, isSwitchedOff: true }],
  ['began earlier, soon after the new ones have begun', { from: 0, to: 9, now: 2, isSwitchedOff: false }],
])('ends no duty of hours that the office has planned anew and that %s', async (_case, replaced) => {
  const policy = publishedPolicy([{ from: at(replaced.from), to: at(replaced.to) }]);
  const intervals = policy.intervals.map((interval) => ({ ...interval, id: 'replaced', dutyId: 'replaced' }));
  await modeService.setConfig({ privacyPolicyHistory: [{ ...policy, intervals }] });
  const phone = await atWork();
  phone.passUntil(at(replaced.now));
  if (replaced.isSwitchedOff) phone.switchOffAndOn(MINUTE);
  // After the restart the privacy clock is NaN and the search falls back to the phone's time,
  // which must therefore agree with the simulated phone.
  jest.setSystemTime(phone.now);
  expect(createDutyStop({ projectId: SITE_A.id, checkInTime: at(1) })).toMatchObject({ dutyId: 'duty-0' });
});

it('takes the duty to end from the core while the phone has no configuration', async () => {
  const phone = await atWork();
  // With no policy and an unresolved configuration the search finds nothing, and dutyOfCore may
  // take the duty from the held permission.
  await modeService.setConfig({ privacyPolicy: null, runtimeConfigHydration: 'unresolved' });
  acceptAttendanceSensingPermission((await phone.module.getUiProjection()).privacySensingPermission);
  expect(createDutyStop()).toMatchObject({ dutyId: 'duty-0' });
  signIn({ ...WORKER, workerId: 'somebody else' });
  // The held permission names the first worker and is not used for somebody else. The stop still
  // needs a duty id, and gets the placeholder.
  expect(createDutyStop()?.dutyId).toBeTruthy();
});

describe('captured data', () => {
  const [base] = publishedPolicy(WORKDAY).intervals;
  // The given dutyId replaces the one of the base even when it is undefined; that is how the case
  // without a known duty comes about.
  const shift = (id: string, from: number, to: number, dutyId?: string) => ({
    ...base!,
    id,
    dutyId,
    startTsUtc: at(from),
    endTsUtc: at(to),
  });
  const range = (from: number, to: number, exclusiveEnd = false) =>
    getAttendanceCaptureRangeEligibility({ projectId: SITE_A.id, from: at(from), to: at(to), exclusiveEnd }).reason;

  it('counts by the hour of capture, whatever the worker consents to now', () => {
    // Captured data is judged without consent, unlike sensing, which would be refused here.
    useAuthStore.setState({ trackingConsentAccepted: false });
    expect(getAttendanceCaptureEligibility({ projectId: 'p-a:worksite', at: at(2) }).allowed).toBe(true);
    expect(getAttendanceCaptureEligibility({ projectId: 'p-a:boundary_start', at: at(2) }).allowed).toBe(false);
  });

  it('may stay on the phone under a continuation that only the phone knows', async () => {
    // The local policy adds hours 9 to 11 behind the published day. At hour 10 it is enough to
    // keep data on the phone, but not for the answer that also covers uploading.
    const own = { ...publishedPolicy(WORKDAY), localOnly: true as const, intervals: [shift('own', 9, 11)] };
    await modeService.setConfig({ privacyPolicyHistory: [own] });
    expect(getAttendanceLocalCaptureEligibility({ at: at(10) }).allowed).toBe(true);
    expect(getAttendanceCaptureEligibility({ at: at(10) }).allowed).toBe(false);
  });

  it.each<[string, string | undefined, string | undefined, string]>([
    ['one duty', 'd', 'd', 'eligible'],
    ['two duties', 'd', 'e', 'capture_history_unavailable'],
    ['no known duty', undefined, undefined, 'capture_history_unavailable'],
  ])('is covered over two shifts of %s', async (_case, first, second, reason) => {
    // The shifts meet at 5 and the range from 3 to 7 needs both. They join when both name the same
    // duty; two missing duties do not count as the same.
    const intervals = [shift('a', 1, 5, first), shift('b', 5, 9, second)];
    await modeService.setConfig({ privacyPolicy: { ...publishedPolicy(WORKDAY), intervals } });
    expect(range(3, 7)).toBe(reason);
  });

  it('is covered up to the end of the hours, not including it', () => {
    // In order: an end at 9 that is itself left out, the same end included, a start before the
    // hours, a reversed range, and a single instant, which is a valid range.
    expect([range(1, 9, true), range(1, 9), range(0, 2), range(3, 2), range(2, 2)]).toEqual([
      'eligible',
      'capture_history_unavailable',
      'capture_history_unavailable',
      'capture_history_unavailable',
      'eligible',
    ]);
  });
});

it('asks the server what was allowed on an earlier day, seldom', async () => {
  const phone = new PhoneWithCore();
  onBoard.phone = phone;
  phone.learnServerTime();
  phone.now = at(2);
  // Zero means the present day, one the day before, each at hour 2.
  const ask = (...days: number[]) => ensureAttendanceCaptureHistory(days.map((days) => ({ at: at(2 - 24 * days) })));
  await ask(0);
  await ask(0, 1, 2);
  await ask(1, 2);
  phone.now += 20_000;
  await ask(1, 2);
  // The failed request must not reach the caller, or the await below would throw. By then 300
  // seconds have passed since the days were first asked for, 20 and 280 together.
  modeService.ensureCapturePrivacyDay.mockRejectedValueOnce(new Error('offline'));
  phone.now += 280_000;
  await ask(1);
  // Five calls lead to three requests: none for the present day, one for the day before yesterday
  // and two for yesterday.
  expect(modeService.ensureCapturePrivacyDay.mock.calls).toEqual([['2026-06-14'], ['2026-06-13'], ['2026-06-14']]);
});

/** From an hour on that no other test reaches, asks for that many days before it, page by page every 20 seconds. */
function askAgainAndAgain(dayCount: number, fromHour: number, pageSize = dayCount) {
  const phone = new PhoneWithCore();
  onBoard.phone = phone;
  phone.learnServerTime();
  phone.now = at(fromHour);
  // The days are fixed here, while the clock moves on in every later call of the returned
  // function.
  const days = Array.from({ length: dayCount }, (_, day) => ({ at: phone.now - (day + 1) * 24 * HOUR }));
  return async (ms: number) => {
    // Forgets the calls counted so far but keeps the result that a test has set for the mock.
    modeService.ensureCapturePrivacyDay.mockClear();
    // One turn for every 20 seconds: five minutes make 15 turns, an hour 180. The clock is left
    // where the loop ends, so the next call goes on from there.
    for (const end = phone.now + ms; phone.now < end; phone.now += 20_000) {
      for (let from = 0; from < dayCount; from += pageSize) {
        await ensureAttendanceCaptureHistory(days.slice(from, from + pageSize));
      }
    }
    return modeService.ensureCapturePrivacyDay.mock.calls.flat();
  };
}

it('asks no more often for many days that stay uncovered than for one', async () => {
  const askFor = askAgainAndAgain(20, 24 * 60);
  // Fifteen turns reach 15 of the 20 days, a different one each time. The two minutes after them,
  // six turns, leave room for the remaining five.
  expect(new Set(await askFor(5 * MINUTE)).size).toBe(15);
  await askFor(2 * MINUTE);
  const again = await askFor(HOUR);
  // Once all days have been asked for, an hour brings 12 requests in all, one for every five
  // minutes on average, and no day comes twice.
  expect([again.length, new Set(again).size]).toEqual([12, 12]);
});

it('asks for all days again within minutes when a weak network let none through', async () => {
  const askFor = askAgainAndAgain(12, 48 * 60);
  // False stands for an answer that did not come through. All 12 days must then be asked for again
  // in the next five minutes, not spread over an hour as above.
  modeService.ensureCapturePrivacyDay.mockResolvedValue(false);
  expect(new Set(await askFor(5 * MINUTE)).size).toBe(12);
  modeService.ensureCapturePrivacyDay.mockResolvedValue(true);
  expect(new Set(await askFor(5 * MINUTE)).size).toBe(12);
});

it.each([30, 15])(
  'asks for the days behind those that the server never answers for, %i on a page',
  async (pageSize) => {
    // The page size is part of the starting hour, so the two cases ask for different days and
    // neither finds those of the other already asked for.
    const askFor = askAgainAndAgain(30, (72 + pageSize) * 60, pageSize);
    modeService.ensureCapturePrivacyDay.mockResolvedValue(false);
    // Ten minutes are 30 turns, just enough for 30 days at one request a turn. If the first days
    // were repeated while they stay unanswered, those behind them or on the second page would not
    // be reached.
    expect(new Set(await askFor(10 * MINUTE)).size).toBe(30);
  },
);

it('lets nobody train models on workers', () => {
  expect(hasModelTrainingAuthorization()).toBe(false);
});
