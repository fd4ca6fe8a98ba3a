/*
 * Runs the attendance facade and the check-in and check-out commands against three kinds of core:
 * none, small hand-made objects that lack methods or answer badly, and a simulated phone with a
 * working one. A test chooses its core by assigning mockCore before it asks. Nothing sets that
 * variable back to null, so the tests without a core have to run first.
 */
import { PhoneWithCore, SITE_A, WORKER, workerConfiguration, workingPhone } from '@simulator/testing/attendanceCore';
import type { AttendanceCoreNativeModule, NativeQueueCursorArguments } from '#platform/attendanceCore';
import {
  isMobileNativeAttendanceAuthorityActive,
  submitNativeAuthorityCheckIn,
  submitNativeAuthorityCheckOut,
} from './authoritySubmit';
import { BLOCKED_HEALTH_SNAPSHOT, BLOCKED_PROJECTION } from './blockedState';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable, isAttendanceCoreProjectionCleared } from './module';

/**
 * Every method is optional and untyped, so that a fake can leave methods out or answer with the
 * wrong type.
 */
type FakeCore = { [Name in keyof AttendanceCoreNativeModule]?: unknown };

/**
 * Jest moves the mock factory above the imports and lets it refer to outer variables only if their
 * names begin with 'mock', so the prefix has to stay.
 */
let mockCore: FakeCore | null = null;

jest.mock('#platform/attendanceCore', () => ({
  attendanceCore: {
    // The facade keeps what it found: this stands for whatever core the test has on board.
    module: () => mockCore && new Proxy({}, { get: (_target, name) => mockCore?.[name as keyof FakeCore] }),
  },
}));

const owner: NativeQueueCursorArguments = { ...WORKER, resumeScan: true };
const unavailable = { reason: 'attendance_core_unavailable' };

describe('without a native core', () => {
  it('answers every question all the same', async () => {
    expect(isAttendanceCoreNativeAvailable()).toBe(false);
    expect(isMobileNativeAttendanceAuthorityActive()).toBe(false);
    // Identity matters here: the facade gives out the shared blocked constant, not a copy of it.
    expect(await attendanceCoreModule.getHealthSnapshot()).toBe(BLOCKED_HEALTH_SNAPSHOT);
    expect(await attendanceCoreModule.enableAuto()).toBe(BLOCKED_PROJECTION);
    // A blocked projection shows no visit and nothing pending, so it counts as cleared.
    expect(isAttendanceCoreProjectionCleared(BLOCKED_PROJECTION)).toBe(true);
    expect(await attendanceCoreModule.configure({}, [])).toEqual({ configured: false, ...unavailable });
    expect(await attendanceCoreModule.listPendingAttendanceOutbox(25)).toEqual([]);
    expect(await attendanceCoreModule.getAttendanceContinuationState()).toEqual({
      eligible: false,
      reason: 'continuation_unavailable',
    });
    // The count of requested ids is kept although none was acknowledged, so a caller can see that
    // both are still open.
    expect(await attendanceCoreModule.ackDecisionEvidenceSync(['a', 'b'])).toEqual({
      acked: 0,
      requested: 2,
      ...unavailable,
    });
    expect(await attendanceCoreModule.listPendingLocationProofSamples(500, owner)).toEqual([]);
    expect(await attendanceCoreModule.getSystemPermissionStatus()).toMatchObject({ sdkInt: 0 });
    expect(attendanceCoreModule.getPrivacyClockNow()).toBeNull();
    // Without a core there is no anchored time, and the answer has to say so instead of passing
    // the device clock off as trusted.
    expect(attendanceCoreModule.getRawRetentionClock()).toMatchObject({ timeTrust: 'device_wall_unanchored' });
    // The subscription must have a working remove even though nothing was subscribed, so that
    // callers can clean up without a check.
    attendanceCoreModule.addPrivacyChangeListener(() => undefined).remove();
  });

  // An empty page here could be read as a queue that was worked off, and an empty signature as a
  // signature, so these calls reject.
  it('fails only where a plain answer would be taken for data', async () => {
    await expect(attendanceCoreModule.listPendingDecisionEvidence(200, owner)).rejects.toThrow(
      'native_owned_queue_cursor_unavailable',
    );
    await expect(attendanceCoreModule.signRecoveryMessage('text')).rejects.toThrow('recovery_native_unavailable');
  });

  it('refuses a command under the operation id that it was given', async () => {
    // The id comes back trimmed, ' op-9 ' as 'op-9', so the caller can match the refusal to its
    // own command.
    expect(await submitNativeAuthorityCheckOut({ operationId: ' op-9 ' })).toEqual({
      accepted: false,
      operationId: 'op-9',
      ...unavailable,
    });
  });
});

describe('with a core of another version', () => {
  it('finds it at the next question, and answers for the methods that it lacks', async () => {
    const getRecentDiagnostics = jest.fn(async () => []);
    // This core has two methods, one of which answers null; the cases below cover both a missing
    // method and an empty answer.
    mockCore = { getRecentDiagnostics, getAttendanceContinuationState: async () => null };
    expect(isAttendanceCoreNativeAvailable()).toBe(true);
    expect(await attendanceCoreModule.claimPendingAttendanceOutbox({ outboxId: 'o', claimOwner: 'sync' })).toEqual({
      claimed: false,
      reason: 'attendance_core_claim_unavailable',
    });
    expect(await attendanceCoreModule.getAttendanceContinuationState()).toMatchObject({ eligible: false });
    await attendanceCoreModule.getRecentDiagnosticsAfter(1, 2, 3);
    // The fallback to the older method passes on the first and third arguments, 1 and 3, and drops
    // the 2 in the middle.
    expect(getRecentDiagnostics).toHaveBeenCalledWith(1, 3);
    expect(attendanceCoreModule.supportsRecoveryUpload()).toBe(false);
    expect(attendanceCoreModule.recoveryDrafts()).toBeNull();
  });

  // The limit is kept between 1 and 32 and cut to a whole number: 2.7 asks for 2, 0 is raised to
  // 1, and a missing limit means 32.
  it.each([
    [undefined, 32],
    [0, 1],
    [2.7, 2],
    [100, 32],
  ])('asks for continuations within bounds: %s', async (limit, asked) => {
    const listPendingAttendanceContinuations = jest.fn(async () => []);
    mockCore = { listPendingAttendanceContinuations };
    await attendanceCoreModule.listPendingAttendanceContinuations(limit);
    expect(listPendingAttendanceContinuations).toHaveBeenCalledWith(asked);
  });

  // Zero is a valid time and must not be mistaken for a missing one. Text is refused rather than
  // converted, so '5' gives null.
  it.each([
    [0, 0],
    [5, 5],
    [-1, null],
    [Number.NaN, null],
    ['5', null],
  ])('takes the privacy clock %s as %s', (native, now) => {
    mockCore = { getPrivacyClockNow: () => native };
    expect(attendanceCoreModule.getPrivacyClockNow()).toBe(now);
  });

  // The clock, the time anchor and the listener are called synchronously, where a throw would hit
  // the caller directly. A projection is awaited, so its failure is passed on as a rejection.
  it('swallows only the failures of what must answer at once', async () => {
    const fail = () => {
      throw new Error('dead object');
    };
    mockCore = { getPrivacyClockNow: fail, setServerTimeAnchor: fail, addListener: fail, getUiProjection: fail };
    expect(attendanceCoreModule.getPrivacyClockNow()).toBeNull();
    attendanceCoreModule.setServerTimeAnchor(1, 1);
    attendanceCoreModule.addPrivacyChangeListener(() => undefined).remove();
    await expect(attendanceCoreModule.getUiProjection()).rejects.toThrow('dead object');
  });

  it('lets owned pages through only where the core speaks their cursor form', async () => {
    const list = jest.fn(async () => ({ version: 1 }));
    mockCore = {
      listPendingDecisionEvidence: list,
      listPendingLocationProofSamples: list,
      decisionEvidenceQueueCursorVersion: 0,
      locationProofCursorVersion: 3,
    };
    // An unsupported version, here 3, reads as 0, which tells callers that there is no cursor to
    // use.
    expect(attendanceCoreModule.locationProofCursorVersion).toBe(0);
    await expect(attendanceCoreModule.listPendingDecisionEvidence(200, owner)).rejects.toThrow(
      'native_owned_queue_cursor_unavailable',
    );
    await expect(attendanceCoreModule.listPendingLocationProofSamples(500, owner)).rejects.toThrow(
      'native_location_proof_cursor_unavailable',
    );
    // The version is checked before the call, so a core with another cursor form is not even asked
    // for a page.
    expect(list).not.toHaveBeenCalled();
  });

  it('hands metadata over as text', async () => {
    const refreshProviderRuntime = jest.fn(async () => ({}));
    mockCore = { refreshProviderRuntime };
    await attendanceCoreModule.refreshProviderRuntime({ reason: 'r', metadata: { a: 1 } });
    await attendanceCoreModule.refreshProviderRuntime({ reason: 'r', metadata: null });
    // An object travels as JSON under metadataJson, whereas null keeps its own field name and does
    // not become the text 'null'.
    expect(refreshProviderRuntime.mock.calls).toEqual([
      [{ reason: 'r', metadataJson: '{"a":1}' }],
      [{ reason: 'r', metadata: null }],
    ]);
  });
});

describe('a native check-in', () => {
  // The location text only fills gaps: a given latitude of 45 stays and just the longitude 26.1 is
  // taken from the text. If one half is no number, neither is used. A project id also serves as
  // site id, names are trimmed, a generation of 3.9 is cut to 3, and a blank operation id is
  // replaced by a generated one.
  it.each([
    [{ location: '44.43, 26.10' }, { latitude: 44.43, longitude: 26.1 }],
    [
      { latitude: 45, location: '44.43,26.10' },
      { latitude: 45, longitude: 26.1 },
    ],
    [{ location: '44.4, x' }, { latitude: undefined, longitude: undefined }],
    [
      { projectId: 'p1', projectName: ' Bloc ' },
      { siteId: 'p1', projectId: 'p1', siteName: 'Bloc', projectName: 'Bloc' },
    ],
    [{ sessionGeneration: 3.9 }, { sessionGeneration: 3 }],
    [{ operationId: '  ' }, { operationId: expect.stringMatching(/^op_checkin_/) }],
  ])('is built from %j', async (request, expected) => {
    // The text 'true' is not the boolean, so this answer does not count as accepted, and no
    // background sync may follow it.
    const submitManualFallback = jest.fn(async (_command: object) => ({ accepted: 'true' }));
    const requestImmediateBackgroundSync = jest.fn();
    mockCore = { submitManualFallback, requestImmediateBackgroundSync };
    await submitNativeAuthorityCheckIn({ reasonCode: 'kiosk_checkin', ...request });
    const [command] = submitManualFallback.mock.calls[0]!;
    // The two undefined defaults come first so that both properties exist even if the command
    // omits them; toMatchObject would otherwise fail the row that expects undefined. Values in the
    // command override them.
    expect({ latitude: undefined, longitude: undefined, ...command }).toMatchObject(expected);
    expect(requestImmediateBackgroundSync).not.toHaveBeenCalled();
  });

  it('is recorded, delivered soon, and refused as a check-out once it is over', async () => {
    const phone = await workingPhone();
    mockCore = phone.module;
    const request = { ...WORKER, projectId: 'p-a', projectName: 'Bloc A', reasonCode: 'kiosk_checkin' };
    const answer = await submitNativeAuthorityCheckIn(request);
    expect(answer).toMatchObject({ accepted: true, projection: { activeSession: { projectId: 'p-a' } } });
    // Delivery is not immediate: one second of simulated time has to pass before the single wake
    // is counted.
    phone.pass(1_000);
    expect(phone.wakes).toHaveLength(1);
    // This check-out ends the visit, so that the identical second one finds no active session.
    await submitNativeAuthorityCheckOut(request);
    expect(await submitNativeAuthorityCheckOut(request)).toMatchObject({
      accepted: false,
      reason: 'no_active_session',
    });
  });
});

// Only a finished check-out, or a projection with no trace of a visit, counts as cleared. The
// state of the work may stand in the transition or at the top level. A finished check-in does not
// clear, and null does not either, because a missing projection proves nothing.
it.each([
  [{ activeSession: { state: 'active' } }, false],
  [{ recentTransition: { transitionSemantics: 'checkout', materializationState: 'pending' } }, false],
  [{ recentTransition: { transitionSemantics: 'checkout', materializationState: 'done' } }, true],
  [{ recentTransition: { transitionSemantics: 'checkout' }, nativeMaterializationState: 'done' }, true],
  [{ recentTransition: { transitionSemantics: 'checkin', materializationState: 'done' } }, false],
  [{ nativeMaterializationState: 'pending' }, false],
  [{}, true],
  [null, false],
])('tells whether %j shows nothing unsettled', (projection, cleared) => {
  expect(isAttendanceCoreProjectionCleared(projection)).toBe(cleared);
});

describe('recovery', () => {
  const scope = { companyId: 'c', workerId: 'w', installKeyId: 'k', restoreId: 'r', candidateHash: 'h' };
  const held = { ...scope, version: 1, status: 'held', acquiredAt: 5 };
  // Releasing adds a time and an outcome to the same hold; the scope fields have to stay
  // identical.
  const released = { ...held, status: 'released', releasedAt: 6, outcome: 'activated' };

  // An answer for another candidate hash is refused, and so is a released hold without its time. A
  // fresh hold may not come back already released, and a release must carry the outcome asked for.
  // Extra fields beside 'none' are dropped.
  it.each([
    ['get', { status: 'none', extra: 1 }, { status: 'none' }],
    ['get', held, held],
    ['get', { ...held, candidateHash: 'x' }, null],
    ['get', { ...released, releasedAt: undefined }, null],
    ['acquire', held, held],
    ['acquire', released, null],
    ['release', released, released],
    ['release', { ...released, outcome: 'cancelled' }, null],
  ])('%s takes the hold %j only when it is the one asked for', async (operation, native, expected) => {
    const hold = async () => native;
    // All three methods are present because the facade refuses to acquire from a core that lacks
    // the release.
    mockCore = { getRecoveryRestoreHold: hold, acquireRecoveryRestoreHold: hold, releaseRecoveryRestoreHold: hold };
    const ask = {
      get: () => attendanceCoreModule.getRecoveryRestoreHold(scope),
      acquire: () => attendanceCoreModule.acquireRecoveryRestoreHold(scope),
      release: () => attendanceCoreModule.releaseRecoveryRestoreHold(scope, 'activated'),
    }[operation]!;
    if (expected) expect(await ask()).toEqual(expected);
    else await expect(ask()).rejects.toThrow('restore_hold_response_invalid');
  });

  // The release method is missing here. The refusal must come before the core is called, or a hold
  // would remain that nobody could lift.
  it('begins no hold that the core could not end', async () => {
    const acquireRecoveryRestoreHold = jest.fn();
    mockCore = { acquireRecoveryRestoreHold, getRecoveryRestoreHold: jest.fn() };
    await expect(attendanceCoreModule.acquireRecoveryRestoreHold(scope)).rejects.toThrow('recovery_native_unavailable');
    expect(acquireRecoveryRestoreHold).not.toHaveBeenCalled();
  });

  const hash = 'a'.repeat(64);
  // A valid status is consistent in itself: lastVerifiedAt and the verifiedAt of the last complete
  // point are both 9.
  const status = {
    ...{ scope: 'server_inventory', localCoverage: 'not_assessed', status: 'complete', projectCount: 2 },
    ...{ lastVerifiedAt: 9, newerDataPending: false, noProgress: false, reason: null },
    owner: { companyId: 'c', workerId: 'w', installKeyId: 'sha256:1' },
    lastComplete: { pointId: hash, inventoryHash: hash, verifiedAt: 9 },
  };

  // Each bad row breaks one rule: no owner, times that disagree (8 against 9), a reason with
  // nothing after its prefix, and one with a capital letter. Padding with spaces leaves the JSON
  // valid, so the 8193 characters are refused for their length alone. The last row is an object
  // where text is expected.
  it.each([
    [JSON.stringify(status), true],
    [JSON.stringify({ ...status, owner: null }), false],
    [JSON.stringify({ ...status, lastVerifiedAt: 8 }), false],
    [JSON.stringify({ ...status, reason: 'recovery_' }), false],
    [JSON.stringify({ ...status, reason: 'recovery_Paused' }), false],
    [JSON.stringify(status).padEnd(8193), false],
    [status, false],
  ])('takes the install point status %#', async (native, valid) => {
    mockCore = { getRecoveryInstallPointStatus: async () => native };
    const read = attendanceCoreModule.getRecoveryInstallPointStatus();
    if (valid) expect(await read).toEqual(status);
    else await expect(read).rejects.toThrow('recovery_inventory_status_invalid');
  });

  it('bounds and checks the texts that come back', async () => {
    mockCore = {
      requestRecoverySync: async () => '{"status":"queued"}',
      // With its two quotes this text has 65,537 characters, one more than 65,536.
      readRecoveryLocalCoveragePage: async () => `"${'x'.repeat(65_535)}"`,
      // The fake returns the text it was given, so the equal object at the end shows that the
      // request goes out as JSON and its answer is parsed.
      exchangeRecoveryInventoryPage: async (text: string) => text,
    };
    await expect(attendanceCoreModule.requestRecoverySync({})).rejects.toThrow('recovery_wake_response_invalid');
    await expect(attendanceCoreModule.recoveryLocalCoverage()!.readPage({})).rejects.toThrow(
      'recovery_coverage_response_invalid',
    );
    expect(await attendanceCoreModule.recoveryInventory()!.exchange({ page: 1 })).toEqual({ page: 1 });
  });

  // The steps build on one another: the configuration gives the worker and site, the device
  // identity gives the install key, and that key is part of the owner in the grant, the inventory
  // request and the pack.
  it('takes a project’s packs, and calls no copy verified that no server has seen', async () => {
    const phone = new PhoneWithCore();
    mockCore = phone.module;
    await attendanceCoreModule.configure(workerConfiguration([]), [SITE_A]);
    const installKeyId = (await attendanceCoreModule.getDeviceIdentity())!.keyId!;
    const copyOwner = { companyId: WORKER.companyId, workerId: WORKER.workerId, installKeyId };
    // The grant expires one second of phone time later; this test does not advance the clock, so
    // it holds to the end.
    await attendanceCoreModule.configureRecoveryUpload({ ...copyOwner, grantId: 'g', expiresAt: phone.now + 1_000 });
    await attendanceCoreModule.recoveryInventory()!.exchange({ ...copyOwner, projectIds: ['p-a'], afterProjectId: '' });
    const stream = { ...copyOwner, projectId: 'p-a', source: 'offline_v2', epoch: 'e1' };
    // The first pack of its stream, hence no previous pack. It covers sequences 1 to 3, so the
    // cursor expected next stands after 3 and names this pack as the predecessor.
    const pack = { ...stream, fromSequence: 1, toSequence: 3, baselineCompleteSequence: 2, previousPackId: null };
    const sealed = await attendanceCoreModule.stageRecoveryPack(JSON.stringify(pack));
    expect(await attendanceCoreModule.getRecoveryUploadCursor(stream)).toEqual({
      afterSequence: 3,
      previousPackId: (sealed as { packId: string }).packId,
    });
    expect(await attendanceCoreModule.requestRecoverySync(copyOwner)).toEqual({ status: 'scheduled' });
    // The pack is sealed only on the phone, so there is no last complete point and newer data is
    // still reported as pending.
    expect(await attendanceCoreModule.getRecoveryInstallPointStatus()).toMatchObject({
      status: 'capturing',
      lastComplete: null,
      newerDataPending: true,
    });
    const coverage = attendanceCoreModule.recoveryLocalCoverage()!;
    // Coverage is read against a complete point, and with none yet the page is refused instead of
    // coming back empty.
    await expect(coverage.readPage({ ...copyOwner, pointId: null, afterOrdinal: 0 })).rejects.toThrow(
      'recovery_coverage_unavailable',
    );
  });
});
