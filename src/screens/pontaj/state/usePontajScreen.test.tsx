/*
 * Renders the whole attendance screen hook against a simulated phone with the native core, and
 * checks what the worker may press. Most cases first keep an office answer with a running visit
 * that the phone itself never recorded, then wait until the hook has read it and taken the visit
 * over. Others write straight into the action store, the ledger or the older database to hold the
 * hook in a state that would otherwise pass quickly. Each test unmounts its hooks, so that none
 * goes on following the phone into the next.
 */
import '@simulator/testing/coreOnBoard';
import { MINUTE, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineDb } from '@/database/asyncStorageDb';
import { openOfflineV2Database } from '@/database/findLedger';
import { RESTORE_INTENT_PREFIX } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { convex } from '@/services/foundation/convex';
import { keepHomeDashboard } from '@/services/hours/homeDashboard';
import { CAME, withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import { refusedCopies } from '@/services/restore/client/refusal';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { usePontajScreen } from './usePontajScreen';

// The flag keeps its real answer by default, as the mock calls the actual function; a test can
// still turn the ledger off for itself.
jest.mock('@/config/featureFlags', () => {
  const flags = jest.requireActual('@/config/featureFlags');
  return { ...flags, isOfflineV2Enabled: jest.fn(flags.isOfflineV2Enabled) };
});

const current = withNativeAttendance();

// The live queries have no result and never report one, so whatever the office is seen to know
// comes from the dashboard that a test has kept.
beforeEach(() => {
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    localQueryResult: () => undefined,
    onUpdate: () => () => undefined,
  } as never);
  current.phone.passUntil(CAME);
});

/** He is at work, and only the office knows it. */
async function comeByKiosk() {
  // Without a checkOut the visit is still running, one minute old by the time comeByKiosk returns.
  const visit = { _id: 'kiosk', ...WORKER, projectId: SITE_A.id, projectName: 'Bloc A', date: CAME, checkIn: CAME };
  const answer = { status: 'ok', generatedAt: CAME, dashboardStats: {}, recentEntries: { rows: [visit] } };
  await keepHomeDashboard(answer as never, WORKER);
  current.phone.pass(MINUTE);
}

test('whoever came by the kiosk ends his visit on the phone, also where it was started anew without a network', async () => {
  await comeByKiosk();
  const { result, unmount } = renderHook(usePontajScreen);
  // Being shown as checked in is not enough here: isStopReady also needs the phone's own tracking
  // to have taken over the visit.
  await waitFor(() => expect(result.current.isStopReady).toBe(true));
  expect(result.current).toMatchObject({ isCheckedIn: true, canStart: false, session: { projectId: SITE_A.id } });
  expect(result.current.isWaitingForCopy).toBe(false);
  unmount();
});

test('a button that would do nothing rests: until his arrival or departure is through, neither can follow', async () => {
  const ready = renderHook(usePontajScreen);
  await waitFor(() => expect(ready.result.current.canStart).toBe(true));
  // The flag is set by hand, since a real departure might be through before the assertion could
  // see it.
  act(() => ready.result.current.actions.store.setState({ isCheckingOut: true }));
  expect(ready.result.current.canStart).toBe(false);
  ready.unmount();

  await comeByKiosk();
  const atWork = renderHook(usePontajScreen);
  await waitFor(() => expect(atWork.result.current.isStopReady).toBe(true));
  act(() => atWork.result.current.actions.store.setState({ isCheckingIn: true }));
  expect(atWork.result.current.isStopReady).toBe(false);
  atWork.unmount();
});

test('the form for an arrival closes once he is seen to have come otherwise', async () => {
  await comeByKiosk();
  const { result, unmount } = renderHook(usePontajScreen);
  // On the first render the kept dashboard has not been taken in yet, so the form can still be
  // open; the later change to checked in is what must close it.
  expect(result.current.isCheckedIn).toBe(false);
  act(() => result.current.actions.store.setState({ isPickerOpen: true }));
  expect(result.current.isPickerOpen).toBe(true);
  await waitFor(() => expect(result.current.isCheckedIn).toBe(true));
  expect(result.current.isPickerOpen).toBe(false);
  unmount();
});

test('who waits at work for the copy of his old phone learns that this one cannot end his shift, until he is refused it', async () => {
  // The intent belongs to one company, worker and installation, and all three are part of its key.
  // An empty record there means that the copy is still awaited.
  const key = `${RESTORE_INTENT_PREFIX}${JSON.stringify([WORKER.companyId, WORKER.workerId, 'install'])}`;
  await writeSchemaMeta((await openOfflineV2Database())!, key, '{}');
  await comeByKiosk();
  const takeOver = jest.spyOn(timeTrackingService, 'reconcileWithServer');
  const { result, unmount } = renderHook(usePontajScreen);
  await waitFor(() => expect(result.current.isWaitingForCopy).toBe(true));
  // The first takeover has to be over before the next assertion; otherwise isStopReady might be
  // false merely because nothing had been tried yet.
  await act(() => takeOver.mock.results[0]?.value);
  expect(result.current).toMatchObject({ isCheckedIn: true, isStopReady: false, canStart: false });

  await writeSchemaMeta((await openOfflineV2Database())!, key, '{"isRejected":true}');
  current.phone.pass(MINUTE);
  // Rewriting the record alone tells the hook nothing. The count of refusals does: it is passed on
  // as the reason to read the waiting state again and to reconcile once more, hence the second
  // call.
  act(() => refusedCopies.setState({ count: 1 }));
  expect(takeOver).toHaveBeenCalledTimes(2);
  await waitFor(() => expect(result.current.isStopReady).toBe(true));
  expect(result.current.isWaitingForCopy).toBe(false);
  unmount();
});

test('he comes to work by hand while the older store is silent: the ledger records him', async () => {
  await offlineDb.initialize();
  // Read-only mode belongs to the older store. With the ledger enabled it must not hold back
  // canStart.
  const silence = jest.replaceProperty(offlineDb, 'readOnlyMode', true);
  const { result, unmount } = renderHook(usePontajScreen);
  await waitFor(() => expect(result.current.canStart).toBe(true));
  unmount();
  silence.restore();
});

test('a second tap on the camera’s button takes nothing from the first', async () => {
  const { result, unmount } = renderHook(usePontajScreen);
  // A promise that never settles keeps the first tap busy for the rest of the test.
  const open = jest.spyOn(result.current.actions, 'handlePhotoCheckIn').mockReturnValue(new Promise(() => undefined));
  act(() => {
    // Both taps use the callback of the same render, so the second must be turned away without
    // waiting for a new render to show that the camera is busy.
    for (const screen of [result.current, result.current]) void screen.photoCheckIn();
  });
  expect(open).toHaveBeenCalledTimes(1);
  unmount();
});

test('on a phone without the ledger a dispute knows the hours that the phone has recorded', async () => {
  jest.mocked(isOfflineV2Enabled).mockReturnValue(false);
  await offlineDb.initialize();
  const { companyId: company_id, workerId: worker_id } = WORKER;
  const visit = { company_id, worker_id, project_id: SITE_A.id, date: CAME, check_in: CAME, check_out: CAME + MINUTE };
  // The row is unsynced and the office has sent nothing, so the visit can only come from this
  // phone's older store.
  await offlineDb.insertTimeEntry({ id: 'own', synced: 0, status: 'active', ...visit } as never);
  const { result, unmount } = renderHook(usePontajScreen);
  await waitFor(() => expect(result.current.visits).toMatchObject([{ checkIn: CAME, checkOut: CAME + MINUTE }]));
  unmount();
});
