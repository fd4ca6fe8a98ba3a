/*
 * Exercises the approvals section as a chief uses it: signed in, finding buttons and fields by
 * their Romanian labels, with loadRows and decideRequest replaced by fakes. Decisions go through
 * the real useApprovals, so the tests cover how the count, the outcome message and the unfinished
 * reason hold together across presses and reloads. The fakes go on answering with the old list
 * after a decision, which shows that the section itself leaves decided rows out.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { Profiler } from 'react';
import { Text } from 'react-native';
import { press, showSignedIn } from '@/components/testing';
import type { RequestToApprove } from '@/services/materials/approvals';
import { ApproveRequestsSection } from './ApproveRequestsSection';

/**
 * The material name is also the requestId, so names within one list must differ. updatedAt stays
 * 1, therefore a list that is read again returns the very version that was decided. yours is
 * false, as a worker's own request would have no buttons.
 */
const request = (materialName: string, projectName = 'Bloc A') =>
  ({
    ...{ requestId: materialName, updatedAt: 1, requesterName: 'Ion', urgency: 'normal', yours: false, projectName },
    lines: [{ materialName, quantity: 1, unit: 'sac' }],
  }) as RequestToApprove;

/**
 * A function and not a value, because the field may be mounted anew between two looks at it.
 */
const reason = () => screen.getByLabelText('Motivul respingerii');

test('whoever approves one request in the middle of a reason for another finds the reason as he left it', async () => {
  const decideRequest = jest.fn(async () => undefined);
  const onDecided = jest.fn();
  const rows = [request('nisip'), request('ciment')];
  await showSignedIn(
    <ApproveRequestsSection {...{ loadRows: async () => ({ rows, partial: false }), decideRequest, onDecided }} />,
  );
  await screen.findByText('De aprobat · 2');
  // The first card is that of nisip. Its two buttons give way to the reason form, so the one
  // 'Aprobă' left on the page belongs to ciment.
  fireEvent.press(screen.getAllByRole('button', { name: 'Respinge' })[0]!);
  fireEvent.changeText(reason(), 'Avem în mag');
  await press('Aprobă');
  await screen.findByText('De aprobat · 1');
  await screen.findByText(/^Aprobată/);
  expect(reason()).toHaveProp('value', 'Avem în mag');
  // By now ciment is gone, and the only 'Respinge' is the one inside the form of nisip.
  await press('Respinge');
  await screen.findByText(/^Respinsă/);
  // With nothing waiting the heading goes too, instead of telling a count of 0.
  expect(screen.queryByText(/^De aprobat/)).toBeNull();
  expect(onDecided).toHaveBeenCalledTimes(2);
  expect(decideRequest.mock.calls).toMatchObject([
    [expect.anything(), 'approve', { requestId: 'ciment' }],
    [expect.anything(), 'reject', { requestId: 'nisip', reason: 'Avem în mag' }],
  ]);
});

test('of hundreds of requests few are mounted, a letter of a reason draws nothing else, and each decision loads the list again', async () => {
  // 300 rows make it plain whether the list mounts only a part of them; partial: true is what puts
  // the plus after the number.
  const rows = Array.from({ length: 300 }, (_, index) => request(`sac ${index}`, index === 0 ? 'Bloc A' : 'Bloc B'));
  const loadRows = jest.fn(async () => ({ rows, partial: true }));
  const drawn = jest.fn();
  const page = (
    <Profiler id="page" onRender={drawn}>
      <Text>Restul paginii</Text>
    </Profiler>
  );
  await showSignedIn(<ApproveRequestsSection below={page} {...{ loadRows, decideRequest: async () => undefined }} />);
  await screen.findByText('De aprobat · 300+');
  expect(screen.getAllByRole('button', { name: 'Aprobă' }).length).toBeLessThan(50);

  fireEvent.press(screen.getAllByRole('button', { name: 'Respinge' })[1]!);
  // Forgets the drawings caused by mounting and by opening the form, so that what is counted next
  // comes from the typed letter alone.
  drawn.mockClear();
  fireEvent.changeText(reason(), 'A');
  expect(reason()).toHaveProp('value', 'A');
  expect(drawn).not.toHaveBeenCalled();

  // The card of sac 1 shows its reason form and has no 'Aprobă', so index 1 is now sac 2.
  fireEvent.press(screen.getAllByRole('button', { name: 'Aprobă' })[1]!);
  await screen.findByText('De aprobat · 299+');
  await waitFor(() => expect(loadRows).toHaveBeenCalledTimes(2));
});

test('a request is gone once it is approved, also where the list was read again in between', async () => {
  // Set once decideRequest is called; until the test calls it, the decision hangs as on a slow
  // connection.
  let confirm: () => void = () => undefined;
  const decideRequest = () => new Promise<undefined>((told) => (confirm = () => told(undefined)));
  const loadRows = jest.fn(async () => ({ rows: [request('nisip'), request('ciment')], partial: false }));
  const page = (refreshKey: number) => <ApproveRequestsSection {...{ loadRows, decideRequest, refreshKey }} />;
  await showSignedIn(page(1));
  await screen.findByText('De aprobat · 2');
  fireEvent.press(screen.getAllByRole('button', { name: 'Aprobă' })[0]!);
  await screen.findByText('Se trimite…');
  // The new refreshKey reads the list while the decision is still under way. That answer holds
  // both requests, and nisip must not come back with it: 2 rows less 1 decided leaves 1.
  screen.rerender(page(2));
  await waitFor(() => expect(loadRows).toHaveBeenCalledTimes(2));
  await act(async () => confirm());
  await screen.findByText(/^Aprobată/);
  expect(screen.getByText('De aprobat · 1')).toBeVisible();
});

test('whoever decides a request after somebody else reads that it has changed, however the server words it', async () => {
  const loadRows = async () => ({ rows: [request('nisip')], partial: false });
  // An English server text that the app does not know; the worker must still read the app's own
  // sentence.
  const decideRequest = jest.fn().mockRejectedValue(new Error('Request was decided by another chief'));
  await showSignedIn(<ApproveRequestsSection {...{ loadRows, decideRequest }} />);
  await press('Aprobă');
  await screen.findByText('Cererea s-a schimbat între timp. Am citit lista din nou.');
});

test('whoever presses twice, to be sure, approves one request: the next one comes to lie under his finger', async () => {
  const decideRequest = jest.fn(async () => undefined);
  const loadRows = async () => ({ rows: [request('nisip'), request('ciment')], partial: false });
  await showSignedIn(<ApproveRequestsSection {...{ loadRows, decideRequest }} />);
  await screen.findByText('De aprobat · 2');
  // Only a finger presses twice. The touch screen tells when, however late a busy machine comes to it.
  const tap = (timestamp: number) => {
    // Both taps land on the same spot and differ only in their timestamp, which makes them a
    // double press or two separate ones.
    const nativeEvent = { touches: [], pageX: 100, pageY: 300, timestamp };
    fireEvent.press(screen.getAllByRole('button', { name: 'Aprobă' })[0]!, { nativeEvent });
  };
  tap(0);
  await screen.findByText('De aprobat · 1');
  // Index 0 is ciment by now, since nisip is drawn no longer. A press 300 ms after the first
  // counts as its echo and must not approve ciment.
  tap(300);
  expect(decideRequest).toHaveBeenCalledTimes(1);
  // The clock of the phone moves along with the timestamps: 300 + 600 = 900, by which time a press
  // is meant for the new card.
  await act(() => phone.time.advance(600));
  await act(async () => tap(900));
  expect(decideRequest).toHaveBeenCalledTimes(2);
});
