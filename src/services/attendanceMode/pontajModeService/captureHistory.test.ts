/*
 * Tests how permissions for past hours get into the privacy policy history, along two ways. For a
 * past day the service asks a simulated backend, whose real answer or a substituted one must fit
 * the worker, the day and the day's limits. For a continued duty the confirmation must match a
 * published rule and what the native core reports. Each test signs in anew and builds its own
 * service, so the history starts out empty.
 */
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import type { DutyContinuationConfirmation } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { useAuthStore } from '@/store/authStore';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { PontajModeService } from '.';

const { company: companyId, workers } = DEMONSTRATION;
const workerId = workers.ion;
const DAY = '2026-03-02';
/**
 * The first instant after the tested day by Romanian time, which is where that day's hours have to
 * stop.
 */
const midnight = romaniaWallTimeToInstant('2026-03-03');

let service: PontajModeService;
beforeAll(sessionStoreStarted);
beforeEach(() => {
  signIn({ companyId, workerId, sessionGeneration: 1 });
  service = new PontajModeService();
});
afterEach(() => jest.restoreAllMocks());

/**
 * A policy that passes unless a case changes it: the worker and the company are the signed-in ones
 * and it stays valid far beyond the tested day. Later fields in more replace the defaults.
 */
const policy = (startTsUtc: number, endTsUtc: number, more: object = {}) => ({
  version: 1 as const,
  purpose: 'attendance_only' as const,
  companyId,
  workerId: workerId as string,
  revision: 'r1',
  issuedAt: 1,
  validUntil: midnight * 2,
  intervals: [{ id: 'i1', projectId: 'p1', startTsUtc, endTsUtc, source: 'published_schedule' as const }],
  ...more,
});

describe('the hours of a past day', () => {
  let backend: Backend;
  beforeAll(async () => {
    backend = await createBackend({ folder: newTemporaryPhoneFolder(), clock });
    // Has to be set before the service asks anything, since the backend's address is resolved from
    // the configuration.
    process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
  });
  afterAll(() => backend.close());
  // A substituted answer would otherwise still be served to the next case.
  afterEach(() => backend.controls.liftFault());

  const answer = (capturePrivacyPolicy: object) =>
    backend.controls.addFault({
      target: '/api/mobile/config',
      fault: { do: 'answer', body: { success: true, capturePrivacyPolicy } },
    });
  const ofDay = { historicalOnly: true, dayKey: DAY };

  test('are asked of the backend by the signed-in worker, and kept once', async () => {
    // The route asks for a worker's session, so the test goes through a real login with a one-time
    // link and puts the token into the store the service reads.
    const token = backend.controls.createSignInLink({ workerId });
    const body = JSON.stringify({ token, deviceInfo: { deviceId: 'phone' } });
    const headers = { 'Content-Type': 'application/json' };
    const login = await fetch(`${backend.address}/auth/worker/login`, { method: 'POST', headers, body });
    useAuthStore.setState({ sessionToken: (await login.json()).sessionToken });
    expect(await service.ensureCapturePrivacyDay(DAY)).toBe(true);
    // The second call also answers true, and the ids compared below show that it did not add the
    // same intervals again.
    expect(await service.ensureCapturePrivacyDay(DAY)).toBe(true);
    const ids = service.getConfig().privacyPolicyHistory.flatMap(({ intervals }) => intervals.map(({ id }) => id));
    expect(ids.length).toBeGreaterThan(0);
    expect(new Set(ids).size).toBe(ids.length);
  });

  // An interval may end exactly at midnight, but one millisecond more belongs to the next day and
  // is refused. In the last row the policy carries the same badly written day key that is asked
  // for, so the refusal comes from the key's form and not from a mismatch.
  test.each<[string, string, object, boolean]>([
    ['that end at midnight', DAY, policy(midnight - 10, midnight, ofDay), true],
    ['that run into the next day', DAY, policy(midnight - 10, midnight + 1, ofDay), false],
    ['of another worker', DAY, policy(midnight - 10, midnight, { ...ofDay, workerId: 'ana' }), false],
    ['of another day', DAY, policy(midnight - 10, midnight, { ...ofDay, dayKey: '2026-03-01' }), false],
    ['that are today’s grant', DAY, policy(midnight - 10, midnight, { dayKey: DAY }), false],
    ['asked by no day key', '2026-3-2', policy(midnight - 10, midnight, { ...ofDay, dayKey: '2026-3-2' }), false],
  ])('%s', async (_, dayKey, granted, isAdded) => {
    answer(granted);
    expect(await service.ensureCapturePrivacyDay(dayKey)).toBe(isAdded);
    expect(service.getConfig().privacyPolicyHistory).toHaveLength(isAdded ? 1 : 0);
  });
});

describe('a duty that the worker continued', () => {
  // The numbers frame the cases: the base interval ends at 1000, confirming is possible from 900
  // on, and the continued duty ends by 2000 at the latest.
  const rule = {
    ruleReceiptId: 'receipt',
    ruleRevision: '1',
    dutyId: 'duty',
    projectId: 'p1',
    baseIntervalId: 'i1',
    baseEndTsUtc: 1000,
    earliestConfirmationTsUtc: 900,
    maxEndTsUtc: 2000,
  };
  const confirmed: DutyContinuationConfirmation = {
    ...rule,
    companyId,
    workerId,
    confirmedAt: 900,
    operationId: 'duty-continue:1',
    idempotencyKey: 'duty-continuation:duty-continue:1',
    episodeId: 'episode',
  };
  // The key is built from the id each time, so that a refusal is due to the id itself and not to a
  // key that no longer fits.
  const withId = (operationId: string) => ({ operationId, idempotencyKey: `duty-continuation:${operationId}` });

  // The last column is the start of the added interval, or null for a refusal. It is the later of
  // the base end and the confirmation: 900 gives 1000, and 1500 stays 1500. The earliest time is
  // included, so 900 passes and 899 does not, while a confirmation at the final end of 2000 comes
  // too late. An id may have 160 characters but not 161.
  test.each<[string, Partial<DutyContinuationConfirmation>, object, number | null]>([
    ['before its end goes on from that end', {}, {}, 1000],
    ['after its end goes on from then', { confirmedAt: 1500 }, {}, 1500],
    ['too early', { confirmedAt: 899 }, {}, null],
    ['too late', { confirmedAt: 2000 }, {}, null],
    ['under a rule that was not published', { ruleRevision: '2' }, {}, null],
    ['under a longest id', withId('a'.repeat(160)), {}, 1000],
    ['under an overlong id', withId('a'.repeat(161)), {}, null],
    ['under an id with a blank', withId('a b'), {}, null],
    ['under a foreign key', { idempotencyKey: 'other' }, {}, null],
    ['for another worker', { workerId: 'ana' }, {}, null],
    ['where only the phone itself allowed it', {}, { localOnly: true }, null],
  ])('%s', async (_, change, published, start) => {
    const confirmation = { ...confirmed, ...change };
    // The core reports a copy of the confirmation, so the two have to be matched by their content
    // and not as the same object.
    jest
      .spyOn(attendanceCoreModule, 'getAttendanceContinuationState')
      .mockResolvedValue({ eligible: false, confirmation: { ...confirmation } });
    await service.setConfig({ privacyPolicy: policy(500, 1000, { continuationRules: [rule], ...published }) });
    const told = jest.fn();
    // Added after the policy was set, so the count below covers the retained grant alone: one
    // notice when it is added, none when it is refused.
    service.onConfigChange(told);
    expect(await service.retainNativeContinuationCapture(confirmation, rule)).toBe(start !== null);
    const [grant] = service.getConfig().privacyPolicyHistory;
    expect(grant?.intervals[0]?.startTsUtc ?? null).toBe(start);
    expect(told).toHaveBeenCalledTimes(start === null ? 0 : 1);
  });

  // Here the native core's state is not replaced, so a confirmation that fits the rule in every
  // field still fails for want of the core's own record.
  test('that the native core does not know is not added', async () => {
    await service.setConfig({ privacyPolicy: policy(500, 1000, { continuationRules: [rule] }) });
    expect(await service.retainNativeContinuationCapture(confirmed, rule)).toBe(false);
  });
});
