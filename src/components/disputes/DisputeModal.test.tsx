/*
 * Drives the whole dispute dialog on a simulated phone whose storage can be made to fail and whose
 * clock can be moved. The call to the server is replaced, while drafts and the queue of unsent
 * disputes are read back through their own services. Both outlive a rendered form, which is what
 * several tests rely on when they unmount and show it again. Each test that sends must first set
 * the server's answer.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { keyValue } from '#platform/keyValue';
import { alertService } from '@/services/feedback/alertService';
import { singleCalls } from '@/services/foundation/callNow';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { pendingSubmissionsService as queue } from '@/services/submissions';
import { useAuthStore } from '@/store/authStore';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { press, showSignedIn } from '../testing';
import { DisputeModal } from './DisputeModal';

jest.mock('expo-router', () => ({ router: { push: jest.fn() } }));

/**
 * Longer than the ten characters that the form asks for.
 */
const MESSAGE = 'Am lucrat până seara.';
/**
 * findBy and waitFor give up after one second by default, too soon for the steps between a press
 * and its result.
 */
const PATIENCE = { timeout: 10_000 };
/**
 * jest.clearAllMocks forgets the calls but keeps the last answer that was set, so a test must not
 * count on a fresh one.
 */
const mutation = jest.spyOn(singleCalls, 'mutation');
const [onClose, onSuccess] = [jest.fn(), jest.fn()];
const waiting = () => queue.list('dispute');

/**
 * Ends on the details step, with missing hours chosen and a message typed, but nothing sent.
 */
async function fillIn(): Promise<void> {
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />);
  await press(/^Ore lipsă/);
  fireEvent.changeText(screen.getByLabelText('Descrie problema'), MESSAGE);
}

beforeEach(async () => {
  jest.clearAllMocks();
  // Faults are lifted before the queue is drained, because draining needs the storage to work.
  phone.storage.setFaults([]);
  await queue.drain('dispute', async () => undefined);
});

test('a double press queues one dispute; without an answer it is called saved, and waits', async () => {
  // A promise that never settles plays the server that does not answer.
  mutation.mockReturnValue(new Promise(() => undefined));
  await fillIn();
  const send = screen.getByText('Trimite contestația');
  // Both presses share one act, so no render comes between them. The second still meets an enabled
  // button, and the form itself has to ignore it.
  act(() => {
    fireEvent.press(send);
    fireEvent.press(send);
  });
  await waitFor(() => expect(mutation).toHaveBeenCalled(), PATIENCE);
  await press('Închide');
  // Moves the simulated clock far enough for the form to stop waiting and call the dispute saved.
  await act(() => phone.time.advance(15_000));
  await screen.findByText('Salvată pe telefon', {}, PATIENCE);
  // The attempt to close during sending had no effect, and being saved on the phone already counts
  // as success.
  expect([onClose.mock.calls.length, onSuccess.mock.calls.length]).toEqual([0, 1]);
  expect(await waiting()).toMatchObject([{ owner: BOGDAN, payload: { message: MESSAGE } }]);
  expect(mutation).toHaveBeenCalledTimes(1);
});

test('a dispute that the phone could not keep stays in the form, and can be sent again', async () => {
  mutation.mockResolvedValue({ success: true });
  await fillIn();
  // Fails a single write to a key containing 'pending_sub', so the second attempt goes through.
  phone.storage.setFaults([
    { store: 'keyValue', operation: 'write', matching: 'pending_sub', effect: 'full', times: 1 },
  ]);
  await press('Trimite contestația');
  await waitFor(() => expect(alertService.current()?.title).toBe('Contestația nu a fost salvată'), PATIENCE);
  act(() => alertService.current()!.answer(0));
  await press('Trimite contestația');
  await screen.findByText('Contestație trimisă', {}, PATIENCE);
  // One call in all: the dispute that could not be stored was not sent either.
  expect(mutation.mock.calls.map(([, dispute]) => dispute)).toMatchObject([{ message: MESSAGE }]);
});

test('whoever closes the form with something entered is asked, and goes on or gives it up', async () => {
  await fillIn();
  // Answers by the button's position: here 0 goes back to the form and 1 gives up what was
  // entered.
  const answer = (button: number) => act(async () => alertService.current()!.answer(button));
  await press('Închide');
  expect(alertService.current()).toMatchObject({ title: 'Închizi fără să trimiți?' });
  await answer(0);
  screen.getByDisplayValue(MESSAGE);
  expect(onClose).not.toHaveBeenCalled();
  await press('Închide');
  await answer(1);
  expect(onClose).toHaveBeenCalledTimes(1);
  expect(screen.queryByDisplayValue(MESSAGE)).toBeNull();
});

test('what the phone has yet to read is there again when the form was closed meanwhile', async () => {
  await fillIn();
  screen.unmount();
  const form = <DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />;
  // Replaced at once by the promise's resolve function; until it is called, reads from storage
  // hang.
  let read = () => {};
  const isAwaited = new Promise<void>((resolve) => (read = resolve));
  // Taken before the spy is installed, so the delayed version can still call the real one.
  const { getItem } = keyValue;
  const reading = jest.spyOn(keyValue, 'getItem').mockImplementation((key) => isAwaited.then(() => getItem(key)));
  await showSignedIn(form);
  // The draft has not been read yet, so the form closes without a question, and it must not erase
  // what it has not seen.
  await press('Închide');
  expect(onClose).toHaveBeenCalledTimes(1);
  screen.unmount();
  // Released only after the unmount, so the late answer reaches a form that is gone.
  read();
  reading.mockRestore();
  await showSignedIn(form);
  await screen.findByDisplayValue(MESSAGE, {}, PATIENCE);
  await press('Închide');
  // Gives the draft up, so that the text is not waiting in the next test.
  await act(async () => alertService.current()!.answer(1));
});

test('a form that is closed without a word begins anew: it would be about the day that was tapped there', async () => {
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />);
  await press('Ieri');
  // Reads the stored draft past the form; owner, form and subject must be the ones under which the
  // form keeps it.
  const kept = () => enteredDrafts.load({ ...BOGDAN, form: 'dispute', subject: ' ' });
  // A tapped day is kept, yet does not count as something entered: closing asks nothing and
  // empties the draft.
  expect(await kept()).toHaveProperty('tapped.day');
  await press('Închide');
  expect(onClose).toHaveBeenCalledTimes(1);
  expect(await kept()).toEqual({});
});

test('what was typed is there when the application was ended, also the next day, stays under a renewed token, and is never shown to the next worker', async () => {
  await fillIn();
  screen.unmount();
  await phone.time.advance(24 * 3_600_000);
  const form = <DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />;
  await showSignedIn(form);
  await screen.findByDisplayValue(MESSAGE, {}, PATIENCE);
  // A new token for the same worker must leave the open form as it is.
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  screen.getByDisplayValue(MESSAGE);

  // The dialog still carries the former worker's props here, so it must show an expired session
  // and hide the text. Only the rerender below hands it to the new worker.
  act(() => signInAs(CARMEN));
  screen.getByText('Sesiune expirată');
  expect(screen.queryByDisplayValue(MESSAGE)).toBeNull();
  screen.rerender(<DisputeModal isOpen {...CARMEN} {...{ onClose, onSuccess }} />);
  await screen.findByRole('button', { name: /^Ore lipsă/ }, PATIENCE);
  // Lets pending reads finish; otherwise the text could be found absent merely because it had not
  // arrived yet.
  await act(async () => undefined);
  expect(screen.queryByDisplayValue(MESSAGE)).toBeNull();
});

test('a dispute that the server refuses at once is told as refused, and stays to be corrected', async () => {
  mutation.mockRejectedValue(Object.assign(new Error('Uncaught'), { data: { code: 'dispute_day_closed' } }));
  await fillIn();
  await press('Trimite contestația');
  await screen.findByText(/^Contestația nu a ajuns la firmă/, {}, PATIENCE);
  // The refused dispute stays in the queue, marked as refused, instead of disappearing.
  expect((await waiting()).map(queue.wasRefused)).toEqual([true]);
});

test('a dispute about another day names the site and the hours of that day, not of the one it was opened for', async () => {
  mutation.mockResolvedValue({ success: true });
  const yesterday = toRomaniaDateKey(officeTime.now() - 24 * 3_600_000);
  const entry = { date: yesterday, hoursWorked: 6, projectId: 'casa', projectName: 'Casa' };
  // Opened for today's entry at Bloc, while the only entry of the week is yesterday's at Casa.
  // Choosing yesterday must switch site and hours, and since that entry has no id, 'today' may not
  // be sent in its place.
  const opening = { projectId: 'bloc', projectName: 'Bloc', timeEntryId: 'today', weekEntries: [entry] };
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...opening} {...{ onClose, onSuccess }} />);
  await press('Ieri');
  await screen.findByText('Casa', {}, PATIENCE);
  screen.getByText('Ore înregistrate: 6,0h');
  await press(/^Ore lipsă/);
  fireEvent.changeText(screen.getByLabelText('Descrie problema'), MESSAGE);
  await press('Trimite contestația');
  await screen.findByText('Contestație trimisă', {}, PATIENCE);
  const [, sent] = mutation.mock.lastCall!;
  expect(sent).toMatchObject({ projectId: 'casa', recordedHours: 6 });
  expect(sent).not.toHaveProperty('timeEntryId');
});

test('who forgot to leave is asked once for the hours of that day, and may send without them', async () => {
  mutation.mockResolvedValue({ success: true });
  const checkIn = officeTime.now() - 24 * 3_600_000;
  // An arrival without departure or hours, in the state 'interrupted', stands for a forgotten
  // check-out.
  const weekEntries = [{ date: toRomaniaDateKey(checkIn), checkIn, operationalState: 'interrupted' }];
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...{ weekEntries, onClose, onSuccess }} />);
  await press('Ieri');
  await press(/^Ore lipsă/);
  fireEvent.changeText(screen.getByLabelText('Descrie problema'), MESSAGE);
  const send = screen.getByText('Trimite contestația');
  act(() => {
    fireEvent.press(send);
    fireEvent.press(send);
  });
  expect(alertService.current()?.title).toBe('Cât ai lucrat în total?');
  await act(async () => alertService.current()!.answer(0));
  // No second question is lined up behind the first, and answering it has queued nothing yet. The
  // next press sends without asking again.
  expect([alertService.current(), await waiting()]).toEqual([null, []]);
  await press('Trimite contestația');
  await screen.findByText('Contestație trimisă', {}, PATIENCE);
  expect(mutation.mock.lastCall![1]).not.toHaveProperty('claimedHours');
});

test('a dialog that stood open overnight without a word is about the day on which it is written', async () => {
  mutation.mockResolvedValue({ success: true });
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />);
  await press(/^Ore lipsă/);
  await act(() => phone.time.advance(24 * 3_600_000));
  // The type has to be picked again: with nothing written, the passing of the day has taken the
  // form back to its first step.
  await press(/^Ore lipsă/);
  fireEvent.changeText(screen.getByLabelText('Descrie problema'), MESSAGE);
  await press('Trimite contestația');
  await screen.findByText('Contestație trimisă', {}, PATIENCE);
  const [, sent] = mutation.mock.lastCall!;
  // Compared as Romanian calendar days, since the exact moment within the day does not matter.
  expect(toRomaniaDateKey((sent as { date: number }).date)).toBe(toRomaniaDateKey(officeTime.now()));
});

test('whoever misses hours is told to write all of the day, and nobody else is', async () => {
  const hint = /^Scrie toate orele zilei/;
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />);
  await press(/^Ore greșite/);
  screen.getByLabelText('Ore lucrate');
  expect(screen.queryByText(hint)).toBeNull();
  await press('Schimbă ziua sau problema');
  await press(/^Ore lipsă/);
  screen.getByText(hint);
});

test('a day that nobody can read is told where it holds the dispute back', async () => {
  await showSignedIn(<DisputeModal isOpen {...BOGDAN} {...{ onClose, onSuccess }} />);
  // February has no 31st, so the text looks like a day but cannot be read as one.
  fireEvent.changeText(screen.getByLabelText('Altă zi de contestat'), '31.02.2026');
  await press(/^Ore lipsă/);
  fireEvent.changeText(screen.getByLabelText('Descrie problema'), MESSAGE);
  await press('Trimite contestația');
  // The warning appears on the details step, where sending is held back, and again on the first
  // step, where the day can be corrected.
  await screen.findByText(/^Scrie o zi validă/);
  await press('Schimbă ziua sau problema');
  screen.getByText(/^Scrie o zi validă/);
  fireEvent.changeText(screen.getByLabelText('Altă zi de contestat'), '');
});
