/*
 * Runs the continuation service against a simulated phone core, a mode service in memory and a
 * mocked backend call. Each test starts with a fresh phone and mode service, and replaces single
 * core methods through the shared onBoard object where it needs a special answer. The tests follow
 * a confirmation from the worker's word through the core to the server and back, then cover the
 * upload gate, resuming after a stop, and the published policy. The service's own memory of
 * refused operations and an owed refresh lives on between tests, so operation ids and the final
 * state matter.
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
import { clock } from '#platform/clock';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import {
  CONTINUATION_RULE,
  ModeServiceInMemory,
  onBoard,
  publishedPolicy,
  sessionStoreStarted,
  signIn,
  signOut,
} from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { useAuthStore } from '@/store/authStore';
import {
  confirmAttendanceContinuation,
  getAttendanceContinuationState,
  getPublishedAttendancePolicy,
  resumeAttendanceSensing,
  syncAttendanceContinuationsBeforeEvidence,
} from './attendanceContinuationService';

let mockModeService: ModeServiceInMemory;
// Jest lifts this call above the imports and lets the factory use outer variables whose names
// begin with "mock". The getter delays the read, so the service sees the instance of the current
// test.
jest.mock('./pontajModeService', () => ({
  get pontajModeService() {
    return mockModeService;
  },
}));

/**
 * Times are hours after MORNING: the shift runs from at(1) to at(9), and the extension used below
 * ends at at(11).
 */
const at = (hours: number) => MORNING + hours * HOUR;
const HOURS = [{ from: at(1), to: at(9) }];
const POLICY = { ...publishedPolicy(HOURS), continuationRules: [CONTINUATION_RULE] };
/**
 * Differs from the usual worker in workerId alone, so a refusal shows that the worker is compared
 * and not just the company.
 */
const ION = { ...WORKER, workerId: 'ion' };

let phone: PhoneWithCore;
const backend = jest.spyOn(convex, 'mutation');

type Sent = Record<string, unknown>;

/** What the server answers when it agrees. */
function granted(_name: string, sent: Sent = {}) {
  // The grant repeats what was sent, because the service accepts it only if operation, duty,
  // project and end match the confirmation.
  const { operationId, dutyId, projectId, confirmedAt, maxEndTsUtc } = sent;
  const grant = {
    continuationOperationId: operationId,
    dutyId,
    projectId,
    startTsUtc: confirmedAt,
    endTsUtc: maxEndTsUtc,
  };
  return { operationId, receiptId: 'server-receipt', status: 'accepted', grant };
}

const pending = () => phone.module.listPendingAttendanceContinuations!(32);
const confirm = () => confirmAttendanceContinuation('receipt', 'duty-0');
/**
 * Confirming does not wait for delivery. This lets the promise callbacks that are already queued
 * run before the test looks at the backend.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

beforeAll(sessionStoreStarted);

/** Half an hour before the end of the shift, at work. */
beforeEach(async () => {
  signIn();
  onBoard.replaced = {};
  mockModeService = new ModeServiceInMemory();
  // The core's partners must get the same instance as the service, or a configuration change would
  // reach only one of them.
  replaceAttendanceCorePartners({ pontajModeService: mockModeService });
  await mockModeService.setConfig({ privacyPolicy: POLICY });
  // The spy outlives each test. Resetting it drops recorded calls and unused one-time answers,
  // then the agreeing server is put back.
  backend.mockReset().mockImplementation(async (name, sent) => granted(name, sent) as never);
  phone = new PhoneWithCore();
  onBoard.phone = phone;
  phone.learnServerTime();
  await phone.module.configure({ ...workerConfiguration(HOURS), privacyPolicy: POLICY }, [SITE_A, SITE_B]);
  await phone.module.enableAuto();
  phone.place = SITE_A;
  // At half past at(8) the base interval still has thirty minutes to run.
  phone.passUntil(at(8) + 30 * MINUTE);
});

it('lets a worker go on after the shift, and the server know of it', async () => {
  expect(await getAttendanceContinuationState()).toMatchObject({ eligible: true, rule: CONTINUATION_RULE });
  const answer = await confirm();
  expect(answer).toMatchObject({ accepted: true, confirmation: { ...CONTINUATION_RULE, workerId: 'ana' } });
  const { operationId } = answer.confirmation!;
  expect(operationId).toMatch(/^duty-continue:[0-9a-f]{64}$/);
  expect(mockModeService.retainNativeContinuationCapture).toHaveBeenCalledWith(answer.confirmation, CONTINUATION_RULE);

  await settled();
  expect(backend).toHaveBeenCalledTimes(1);
  // The exact comparison also catches an extra field. confirmedAt is the phone's present time, and
  // the end lies two hours after the shift's.
  expect(backend.mock.calls[0]).toEqual([
    'workers:confirmDutyContinuation',
    {
      sessionToken: 'token-ana',
      companyId: 'firma-1',
      workerId: 'ana',
      projectId: SITE_A.id,
      ruleReceiptId: 'receipt',
      ruleRevision: '1',
      dutyId: 'duty-0',
      baseIntervalId: CONTINUATION_RULE.baseIntervalId,
      confirmedAt: at(8) + 30 * MINUTE,
      operationId,
      idempotencyKey: `duty-continuation:${operationId}`,
      maxEndTsUtc: at(11),
    },
  ]);
  // An empty list shows that the grant went back to the core and was acknowledged.
  expect(await pending()).toEqual([]);
  expect(mockModeService.refreshConfig).toHaveBeenCalledTimes(1);

  phone.passUntil(at(9) + MINUTE);
  // Reading the state hands the core's sensing permission on, so it has to come before the
  // eligibility check. One minute past the shift, sensing is still allowed until at(11).
  await getAttendanceContinuationState();
  expect(getAttendanceSensingEligibility()).toMatchObject({ allowed: true, cutoffAt: at(11) });
});

it('counts a second word for the same episode as the first', async () => {
  // The core refuses, so no confirmation is stored and both attempts see the same episode. Equal
  // arguments then prove that the operation id comes from the episode, not from chance or the time
  // of the call.
  const confirmCore = jest.fn(async () => ({ accepted: false, reason: 'busy' }));
  onBoard.replaced = { confirmAttendanceContinuation: confirmCore };
  await confirm();
  await confirm();
  const [first, second] = confirmCore.mock.calls;
  expect(first).toEqual(second);
});

it('keeps a confirmed extension in the history until it is there', async () => {
  const { confirmation } = await confirm();
  // Confirming has already retained the capture once, so the count starts again here.
  mockModeService.retainNativeContinuationCapture.mockClear();
  await getAttendanceContinuationState();
  expect(mockModeService.retainNativeContinuationCapture).toHaveBeenCalledTimes(1);
  const { operationId } = confirmation!;
  // The extension starts at the later of the shift's end and the confirmation: at(9), not half
  // past at(8). With another start the history would not count as holding it.
  const interval = {
    id: `continuation:${operationId}`,
    dutyId: 'duty-0',
    projectId: SITE_A.id,
    startTsUtc: at(9),
    endTsUtc: at(11),
    source: 'authorized_extension' as const,
    continuationOperationId: operationId,
  };
  await mockModeService.setConfig({ privacyPolicyHistory: [{ ...POLICY, localOnly: true, intervals: [interval] }] });
  await getAttendanceContinuationState();
  // The count stays at one because the interval is now found in the history.
  expect(mockModeService.retainNativeContinuationCapture).toHaveBeenCalledTimes(1);
});

it.each<[string, () => unknown, string]>([
  ['nobody is signed in', signOut, 'owner_unavailable'],
  ['the core serves another worker', () => signIn(ION), 'owner_mismatch'],
  [
    'the core has nothing to say',
    () => {
      onBoard.replaced = { getAttendanceContinuationState: async () => null };
    },
    'owner_mismatch',
  ],
  [
    'the worker changes meanwhile',
    () => {
      // The core still answers for the first worker, but the other one is signed in before the
      // service sees the answer. Only the check after the await can catch this.
      const state = phone.module.getAttendanceContinuationState!;
      onBoard.replaced = { getAttendanceContinuationState: () => state().finally(() => signIn(ION)) };
    },
    'owner_mismatch',
  ],
])('confirms nothing when %s', async (_case, arrange, reason) => {
  arrange();
  expect(await confirm()).toEqual({ accepted: false, reason });
  expect(await pending()).toEqual([]);
});

it('confirms only the rule that is offered', async () => {
  // The offer itself is eligible here; the differing receipt alone causes the refusal.
  expect(await confirmAttendanceContinuation('another', 'duty-0')).toEqual({
    accepted: false,
    reason: 'continuation_not_eligible',
  });
});

describe('before evidence', () => {
  // A waiting confirmation as the core lists it. Its idempotency key must be the fixed prefix plus
  // the operation id, or it is not sent.
  const row = {
    ...CONTINUATION_RULE,
    companyId: 'firma-1',
    workerId: 'ana',
    confirmedAt: at(8),
    operationId: 'op-1',
    idempotencyKey: 'duty-continuation:op-1',
  };
  // Replaces only the list and the acknowledgement, and returns the latter so that a test can
  // count its calls.
  const core = (rows: object[]) => {
    const ackAttendanceContinuation = jest.fn(async () => ({ acked: true }));
    onBoard.replaced = { listPendingAttendanceContinuations: async () => rows, ackAttendanceContinuation };
    return ackAttendanceContinuation;
  };
  const changed = (change: object) => async (name: string, sent?: Sent) =>
    ({ ...granted(name, sent), ...change }) as never;

  // The last number counts both backend calls and acknowledgements. Another worker's row is
  // skipped without holding up evidence, while a malformed row of one's own stops it. 'op 1' fails
  // for its space alone, as its key does match.
  it.each<[string, object[], boolean, number]>([
    ['nothing is waiting', [], true, 0],
    ['a confirmation is delivered', [row], true, 1],
    ['another worker’s is passed over', [{ ...row, workerId: 'ion' }, row], true, 1],
    ['one names another operation', [{ ...row, idempotencyKey: 'duty-continuation:op-2' }], false, 0],
    ['one has an unusable name', [{ ...row, operationId: 'op 1', idempotencyKey: 'duty-continuation:op 1' }], false, 0],
  ])('%s', async (_case, rows, mayUpload, calls) => {
    const ack = core(rows);
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(mayUpload);
    expect([backend.mock.calls.length, ack.mock.calls.length]).toEqual([calls, calls]);
  });

  // A duplicate is as good as an acceptance. Each other answer leaves the confirmation
  // unacknowledged, so it stays with the core and evidence waits.
  it.each<[string, object, boolean]>([
    ['heard of it before', { status: 'duplicate' }, true],
    ['refused it', { status: 'rejected' }, false],
    ['answered for another one', { operationId: 'op-2' }, false],
    ['gave no receipt', { receiptId: ' ' }, false],
    ['granted other hours', { grant: { ...granted('', row).grant, endTsUtc: at(10) } }, false],
  ])('the server %s', async (_case, change, mayUpload) => {
    const ack = core([row]);
    backend.mockImplementation(changed(change));
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(mayUpload);
    expect(ack).toHaveBeenCalledTimes(mayUpload ? 1 : 0);
  });

  it('waits when the server can’t be asked, and owes the refresh of what went through', async () => {
    core([row, { ...row, operationId: 'op-2', idempotencyKey: 'duty-continuation:op-2' }]);
    // The first row goes through and leaves a refresh owed; the second fails before the refresh is
    // reached.
    backend.mockImplementationOnce(changed({})).mockRejectedValueOnce(new Error('offline'));
    await expect(syncAttendanceContinuationsBeforeEvidence()).rejects.toThrow('offline');
    expect(mockModeService.refreshConfig).not.toHaveBeenCalled();
    // Nothing is waiting any more, so the refresh that follows can come only from the debt of the
    // failed pass.
    core([]);
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(true);
    expect(mockModeService.refreshConfig).toHaveBeenCalledTimes(1);
  });

  it('passes over what the office no longer allows, and still waits for a new session', async () => {
    const refusal = (code: string) => Object.assign(new Error('refused'), { data: { code } });
    // A refused id is remembered for as long as the module lives. With its own id, this row does
    // not make other tests skip 'op-1'.
    const withdrawn = { ...row, operationId: 'op-3', idempotencyKey: 'duty-continuation:op-3' };
    const ack = core([withdrawn, row]);
    // A code containing "session" says nothing about the extension, so the error is passed on and
    // the row is tried again.
    backend.mockRejectedValueOnce(refusal('invalid_session'));
    await expect(syncAttendanceContinuationsBeforeEvidence()).rejects.toThrow('refused');
    // This code concerns the extension itself. The first row is passed over and the second still
    // delivered, hence one acknowledgement.
    backend.mockRejectedValueOnce(refusal('continuation_not_allowed'));
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(true);
    expect(ack).toHaveBeenCalledTimes(1);
  });

  it('asks again after an answer that never came', async () => {
    core([row]);
    backend.mockImplementationOnce(() => new Promise(() => undefined));
    // The original timer is taken before the spy is set, as the replacement would otherwise call
    // itself. A wait of 15_000 ms ends at once and other waits keep their length.
    const { setTimeout } = clock;
    const limit = jest
      .spyOn(clock, 'setTimeout')
      .mockImplementation((run, ms) => setTimeout(run, ms === 15_000 ? 0 : ms));
    await expect(syncAttendanceContinuationsBeforeEvidence()).rejects.toThrow('duty_continuation_timeout');
    limit.mockRestore();
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(true);
  });

  it('delivers once for everybody who waits, and nothing for a worker who has left', async () => {
    const ack = core([row]);
    backend.mockImplementation(async (name, sent) => {
      // The worker changes while the server is answering, so the captured session is no longer
      // current and the grant is not acknowledged.
      signIn(ION);
      return granted(name, sent) as never;
    });
    // Both calls start before either is awaited and share one run, which is why the backend is
    // asked once.
    const answers = [syncAttendanceContinuationsBeforeEvidence(), syncAttendanceContinuationsBeforeEvidence()];
    expect(await Promise.all(answers)).toEqual([false, false]);
    expect([backend.mock.calls.length, ack.mock.calls.length]).toEqual([1, 0]);
  });

  it('needs a session only for what is waiting', async () => {
    useAuthStore.setState({ sessionToken: null });
    core([]);
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(true);
    core([row]);
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(false);
    // With nobody signed in there is no owner to deliver for, so the waiting row does not block.
    signOut();
    expect(await syncAttendanceContinuationsBeforeEvidence()).toBe(true);
  });
});

describe('after the worker has stopped', () => {
  const stop = { ...WORKER, dutyId: null, stoppedAt: at(2) };

  // Each function decides how the save ends after the change has been made in memory. The one that
  // hangs shows that resuming does not depend on storage.
  it.each<[string, () => Promise<void>]>([
    ['answers', async () => undefined],
    ['fails', () => Promise.reject(new Error('disk_full'))],
    ['hangs', () => new Promise(() => {})],
  ])('senses again at the worker’s wish, while the phone’s storage %s', async (_case, store) => {
    await mockModeService.setConfig({ privacyDutyStop: stop });
    // The original method is bound before the spy takes its place, so the change is still applied.
    const setConfig = mockModeService.setConfig.bind(mockModeService);
    jest.spyOn(mockModeService, 'setConfig').mockImplementation((change) => setConfig(change).then(store));
    const setTimer = clock.setTimeout;
    // Every wait is cut to zero, so the storage limit runs out without three real seconds passing.
    const limit = jest.spyOn(clock, 'setTimeout').mockImplementation((run) => setTimer(run, 0));
    await phone.module.configure({ privacyDutyStop: stop }, [SITE_A]);
    expect(getAttendanceSensingEligibility().allowed).toBe(false);
    expect(await resumeAttendanceSensing()).toMatchObject({ accepted: true });
    limit.mockRestore();
    expect(getAttendanceSensingEligibility({ projectId: SITE_A.id }).allowed).toBe(true);
  });

  it.each<[string, object | null]>([
    ['no session', null],
    ['another worker’s session', { workerId: 'ion' }],
    ['no check-in time', { checkInTs: undefined }],
    ['no project', { projectId: ' ', siteId: null }],
  ])('stays stopped with %s', async (_case, change) => {
    await mockModeService.setConfig({ privacyDutyStop: stop });
    // The real projection is read before it is replaced, so each case spoils just one part of a
    // session that would otherwise do.
    const { activeSession } = await phone.module.getUiProjection();
    const submitManualFallback = jest.fn();
    const projection = { activeSession: change && { ...activeSession, ...change } };
    onBoard.replaced = { getUiProjection: async () => projection, submitManualFallback };
    expect(await resumeAttendanceSensing()).toEqual({ accepted: false, reason: 'resume_not_eligible' });
    expect(submitManualFallback).not.toHaveBeenCalled();
    // The refusal comes before anything is written, so the stop remains in force.
    expect(mockModeService.getConfig().privacyDutyStop).toEqual(stop);
  });
});

it('shows only the signed-in worker’s own policy', () => {
  expect(getPublishedAttendancePolicy()).toEqual(POLICY);
  // The configuration stays as it was; only the signed-in worker changes.
  signIn(ION);
  expect(getPublishedAttendancePolicy()).toBeNull();
});
