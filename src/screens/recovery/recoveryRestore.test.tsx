/*
 * Runs the restore screen as a signed-in worker sees it, with the phone's runner and the server's
 * service replaced by spies. A test queues what `inspect`, `list` and `run` answer, presses
 * buttons by their text, and checks both what is shown and which calls were made. The order of the
 * queued answers matters, because the screen checks its state again after some steps.
 */
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import type { RestoreCandidate, RestoreReceipt } from '@/services/recovery/formats';
import { attendanceRestoreService } from '@/services/restore/client';
import { attendanceRestoreForeground, type RestoreSnapshot } from '@/services/restore/runner';
import { useAuthStore } from '@/store/authStore';
import { RecoveryRestoreContent } from './RecoveryRestoreContent';

/**
 * The cast allows an object with just the fields needed here. The copy counts as verified 100
 * seconds after it was captured, since both times are in milliseconds.
 */
const candidate = { pointId: 'p1', capturedAt: 1_718_000_000_000, verifiedAt: 1_718_000_100_000 } as RestoreCandidate;
const receipt = (status: RestoreReceipt['status']) =>
  ({ requestId: 'r1', status, revision: 2, destinationInstallId: 'install-0123abcd' }) as RestoreReceipt;
/**
 * The state of a phone on which nothing was asked for, which makes the screen load the list of
 * copies.
 */
const nothing: RestoreSnapshot = { draft: null, receipt: null, capturePaused: false };
/**
 * Draft and receipt carry the same request id 'r1', as for a request that the server has answered.
 */
const asked = (status: RestoreReceipt['status']): RestoreSnapshot => ({
  draft: { requestId: 'r1', candidate },
  receipt: receipt(status),
  capturePaused: false,
});

const inspect = jest.spyOn(attendanceRestoreForeground, 'inspect');
const isTaken = jest.spyOn(attendanceRestoreForeground, 'isTaken');
const run = jest.spyOn(attendanceRestoreForeground, 'run');
const list = jest.spyOn(attendanceRestoreService, 'list');

const show = () => showSignedIn(<RecoveryRestoreContent onBack={jest.fn()} onOpenSupport={jest.fn()} />);

beforeEach(() => {
  // Resetting also drops queued answers that a test did not use up. Otherwise they would be given
  // to the next one.
  for (const call of [inspect, run, list]) call.mockReset();
  isTaken.mockResolvedValue(false);
  // One page with one copy, and nothing older. Tests that need another page queue it in front of
  // this.
  list.mockResolvedValue({ candidates: [candidate], isDone: true, nextCursor: null });
});

test('a copy is chosen, asked for, and shown with the code that the worker reads to the office', async () => {
  // The first check finds nothing, so the list opens. Later ones find the request, as after a
  // successful confirmation.
  inspect.mockResolvedValueOnce(nothing).mockResolvedValue(asked('requested'));
  const request = jest.spyOn(attendanceRestoreService, 'request').mockResolvedValue(receipt('requested'));
  await show();
  await press(/^Alege copia din/);
  await press('Alege altă copie');
  // The copy was selected and then given up, so nothing may have been sent yet.
  expect(request).not.toHaveBeenCalled();
  await press(/^Alege copia din/);
  await press('Cere acordul firmei');
  await screen.findByText('Așteaptă aprobarea firmei');
  screen.getByText('0123abcd');
  expect(request).toHaveBeenCalledWith(candidate);
});

test('who has worked with this phone already hears before he asks for a copy that none can be added', async () => {
  inspect.mockResolvedValue(nothing);
  isTaken.mockResolvedValue(true);
  await show();
  await screen.findByText('Telefonul are deja pontaje');
  expect(screen.queryByText(/^Copia din/)).toBeNull();
  expect(screen.queryByTestId('restore-refresh')).toBeNull();
  screen.getByTestId('restore-support');
});

test('a page without copies leads to the older ones', async () => {
  inspect.mockResolvedValue(nothing);
  // Only the first page is empty. The older one comes from the common setup, with `isDone` true,
  // and offers the way back to the latest because it was loaded with a cursor.
  list.mockResolvedValueOnce({ candidates: [], isDone: false, nextCursor: 'older' });
  await show();
  await screen.findByText('Mai sunt copii de verificat');
  await press('Copii mai vechi');
  await press('Cele mai recente');
  // The cursors in order: the first page, the older one, and null again for the latest.
  expect(list.mock.calls).toEqual([[null], ['older'], [null]]);
});

test('a restore runs on before a worker whose session is renewed, and the next one sees nothing of it', async () => {
  inspect.mockResolvedValueOnce(asked('approved'));
  // Both are filled in by the mocked run, so the test can end it when it likes and ask whether the
  // screen still watches it.
  let finish = () => {};
  let isWatched = () => true;
  run.mockImplementation((_, __, { isForeground, onProgress }) => {
    isWatched = isForeground;
    onProgress({ stage: 'preparing', progress: {} as never });
    // Stays pending until `finish` is called, which keeps the restore running across both changes
    // of session.
    return new Promise((done) => (finish = () => done({ stage: 'ready', candidateHash: 'hash' })));
  });
  await show();
  await press('Pregătește copia');
  await screen.findByText('Pregătim copia');
  // The token changes but the worker does not, so the run must go on in view.
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  screen.getByText('Pregătim copia');
  expect(isWatched()).toBe(true);

  // Set before the worker changes, because the newly mounted screen checks at once.
  inspect.mockResolvedValue(nothing);
  list.mockResolvedValue({ candidates: [], isDone: true, nextCursor: null });
  act(() => useAuthStore.setState({ workerId: 'worker_next', sessionToken: 'another' }));
  expect(screen.queryByText('Pregătim copia')).toBeNull();
  expect(isWatched()).toBe(false);
  await screen.findByText('Nu am găsit copii disponibile');
  // The former worker's run ends only now. Its result must not reach the screen of the next one.
  await act(async () => finish());
  expect(screen.queryByText('Copia este pregătită')).toBeNull();
});

test('a restore of another company is left only after a question, and then this one is asked for copies', async () => {
  // First the phone is held for another company, and after leaving it is free.
  inspect
    .mockResolvedValueOnce({ ...nothing, capturePaused: true, heldFor: 'other_company' })
    .mockResolvedValue(nothing);
  const leave = jest.spyOn(attendanceRestoreForeground, 'freePhone').mockResolvedValue();
  await show();
  await screen.findByText('Recuperare începută la altă firmă');
  await press('Oprește recuperarea');
  // The first press only opens the question: the phone is not freed, and no copies have been asked
  // for while it is held.
  expect([leave.mock.calls.length, list.mock.calls.length]).toEqual([0, 0]);
  await press('Da, oprește recuperarea');
  await screen.findByText(/^Copia din/);
  expect(leave).toHaveBeenCalledTimes(1);
});

test('who could not free the phone from a colleague’s restore is asked the same question again', async () => {
  inspect.mockResolvedValue({ ...nothing, capturePaused: true, heldFor: 'colleague' });
  // The phone still counts as held after the failed attempt, which is what keeps the way to leave
  // on view beside the failure.
  jest.spyOn(attendanceRestoreForeground, 'isHeld').mockResolvedValueOnce(true);
  // Spying again on the same method returns the same mock, so calls and answers from an earlier
  // test are cleared first.
  jest.spyOn(attendanceRestoreForeground, 'freePhone').mockReset().mockRejectedValueOnce(new Error('core ended'));
  await show();
  await press('Oprește recuperarea');
  await press('Da, oprește recuperarea');
  await screen.findByText('Nu avem confirmarea acum');
  await press('Oprește recuperarea');
  // The colleague's question comes back, not the general one for a pending transfer, so the
  // request must survive the failure.
  screen.getByText('Oprești recuperarea colegului?');
});

test('a worker whose restore does not end can record without it, also without a connection', async () => {
  const moved = { ...asked('approved'), capturePaused: true };
  // A draft with a `transfer` is past the question about moving, so the screen offers to continue
  // directly.
  inspect.mockResolvedValueOnce({ ...moved, draft: { ...moved.draft!, transfer: {} as never } });
  // Only the first check succeeds. From then on the server cannot be reached.
  inspect.mockRejectedValue(new Error('recovery_network_pending'));
  run.mockRejectedValue(new Error('recovery_restore_candidate_changed'));
  jest.spyOn(attendanceRestoreForeground, 'isHeld').mockResolvedValueOnce(true);
  const leave = jest.spyOn(attendanceRestoreForeground, 'freePhone').mockReset().mockResolvedValue();
  await show();
  await screen.findByText('Oprește recuperarea');
  await press('Continuă recuperarea');
  await screen.findByText('Recuperarea trebuie verificată');
  await press('Oprește recuperarea');
  screen.getByText('Pontezi fără orele de pe telefonul vechi?');
  expect(leave).not.toHaveBeenCalled();
  // A check that never ends: leaving must have its effect on the screen without waiting for the
  // server.
  inspect.mockReturnValue(new Promise(() => undefined));
  await press('Da, oprește recuperarea');
  await waitUntilGone(() => screen.queryAllByTestId('restore-leave'));
  // With the phone freed, the request itself remains and can still be continued later.
  screen.getByTestId('restore-continue');
  expect(leave).toHaveBeenCalledTimes(1);
});

test('what the worker cannot mend himself is not offered to be tried again', async () => {
  // Two failures in turn: the lost connection allows a new check, the changed scope does not.
  inspect.mockRejectedValueOnce(new Error('recovery_network_pending'));
  await show();
  await screen.findByText('Nu avem confirmarea acum');
  inspect.mockRejectedValueOnce(new Error('restore_hold_scope_changed'));
  await press('Verifică răspunsul');
  await screen.findByText('Recuperarea trebuie verificată');
  expect(screen.queryByTestId('restore-refresh')).toBeNull();
  screen.getByTestId('restore-support');
});

test('a finished restore stays so although the server no longer answers', async () => {
  inspect.mockResolvedValueOnce(asked('approved')).mockRejectedValue(new Error('recovery_network_pending'));
  run.mockImplementation(async (_, mode, { onProgress }) => {
    // Preparing ends with the copy ready, and the other mode ends with the restore complete.
    const end =
      mode === 'prepare'
        ? ({ stage: 'ready', candidateHash: 'hash' } as const)
        : ({ stage: 'complete', receipt: { historicalInterruptions: 1 } as never } as const);
    // The end is reported as progress as well as returned, so the screen hears of it both ways.
    onProgress(end);
    return end;
  });
  await show();
  // Queued for the next check after the first view. Later ones are rejected, and the finished
  // state has to outlast that.
  inspect.mockResolvedValueOnce(asked('approved'));
  await press('Pregătește copia');
  await press('Mută pontajul aici');
  // Declining must bring the button back, so that the question can be opened a second time.
  await press('Nu acum');
  await press('Mută pontajul aici');
  await press('Da, mută pontajul aici');
  await screen.findByText('Pontaj recuperat');
  screen.getByText(/^Turele vechi fără ieșire confirmată/);
  expect(screen.queryByTestId('restore-refresh')).toBeNull();
  expect(screen.queryByTestId('restore-cancel')).toBeNull();
});

test('a restore that ended at an earlier opening is not offered to be gone on with', async () => {
  const moved = asked('approved');
  // The sign of a restore that has already ended. The `transfer` in the draft would otherwise
  // offer to continue, as in the test above about leaving, so `activation` has to outweigh it.
  const activation = { historicalInterruptions: 1 } as never;
  inspect.mockResolvedValue({ ...moved, draft: { ...moved.draft!, transfer: {} as never }, activation });
  await show();
  await screen.findByText('Pontaj recuperat');
  screen.getByText(/^Turele vechi fără ieșire confirmată/);
  expect(screen.queryByTestId('restore-continue')).toBeNull();
  expect(screen.queryByTestId('restore-refresh')).toBeNull();
});
