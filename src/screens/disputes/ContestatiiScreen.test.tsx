/*
 * Runs the disputes screen against the real submission queue, with the router, the live queries
 * and the sending of mutations replaced. Most tests queue a dispute, mark it as refused, and then
 * correct it or give it up through the screen. What counts is what the queue holds afterwards. The
 * tests share that queue, so those that leave a dispute in it drain it at their end.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { singleCalls } from '@/services/foundation/callNow';
import { convex } from '@/services/foundation/convex';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { BOGDAN } from '@/services/notifications/testing';
import { pendingSubmissionsService as queue } from '@/services/submissions';
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { ContestatiiScreen } from './ContestatiiScreen';

jest.mock('expo-router', () => {
  const { createStore, useStore } = jest.requireActual('zustand');
  const address = createStore(() => ({}));
  const navigate = (href: string) => address.setState(Object.fromEntries(new URL(href, 'app://').searchParams));
  return { router: { navigate, setParams: address.setState }, useLocalSearchParams: () => useStore(address) };
});
/** The backend says nothing: the test's process would go on trying to reach it. */
jest
  .spyOn(convex, 'watchQuery')
  .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });

test('a dispute that the server refuses opens with its content, and the corrected one takes its place before it is sent', async () => {
  const told = {
    type: 'missing_hours' as const,
    date: officeTime.now(),
    message: 'Lipsesc ore de ieri',
    claimedHours: 7.25,
  };
  // This call never settles, so the corrected dispute is still in the queue when it is looked at
  // below.
  jest.spyOn(singleCalls, 'mutation').mockReturnValueOnce(new Promise(() => undefined));
  const refused = await queue.enqueue('dispute', { ...told, projectId: 'casa', recordedHours: 4 }, BOGDAN);
  queue.noteRefused(refused);
  await showSignedIn(<ContestatiiScreen />);
  await press('Corectează și trimite din nou');
  fireEvent.changeText(await screen.findByDisplayValue(told.message), 'Lipsesc trei ore');
  await press('Trimite contestația');
  // Only the message was typed anew. The project, the day and both hour values have to come
  // through the form unchanged.
  const corrected = { ...told, projectId: 'casa', recordedHours: 4, message: 'Lipsesc trei ore' };
  await waitFor(() => expect(singleCalls.mutation).toHaveBeenCalled());
  // A list of exactly one shows both that the correction was stored and that the refused dispute
  // is gone.
  expect((await queue.list('dispute')).map(({ payload }) => payload)).toEqual([corrected]);
  // The send is still unanswered here. Time is moved on, then the queue is drained with a sender
  // that accepts everything, because a later test counts what is queued.
  await act(() => phone.time.advance(15_000));
  await queue.drain('dispute', async () => undefined);
});

test('a refused dispute can be written anew, also where it had nothing but its message', async () => {
  const told = { type: 'missing_hours' as const, date: officeTime.now(), message: 'Lipsesc ore' };
  jest.spyOn(singleCalls, 'mutation').mockReturnValueOnce(new Promise(() => undefined));
  queue.noteRefused(await queue.enqueue('dispute', told, BOGDAN));
  await showSignedIn(<ContestatiiScreen />);
  await press('Corectează și trimite din nou');
  await screen.findByDisplayValue(told.message);
  // The field goes through an empty text before it gets its new one, and is looked up again for
  // each change.
  for (const text of ['', 'Am venit la șase']) fireEvent.changeText(screen.getByLabelText('Descrie problema'), text);
  await press('Trimite contestația');
  await waitFor(() => expect(singleCalls.mutation).toHaveBeenCalled());
  expect(await queue.list('dispute')).toMatchObject([{ payload: { ...told, message: 'Am venit la șase' } }]);
  await act(() => phone.time.advance(15_000));
  await queue.drain('dispute', async () => undefined);
});

test('a correction about a night ends on its morning, and keeps the hours that were recorded then', async () => {
  const day = addDaysToKey(toRomaniaDateKey(officeTime.now()), -2);
  // Hours are counted from midnight of the day before yesterday: 22 is ten in the evening, 30 is
  // six the next morning, and 31.5 is half past seven, the time named in the message.
  const [checkIn, checkOut, left] = [22, 30, 31.5].map(
    (hours) => romaniaWallTimeToInstant(day, 0, 0) + hours * 3_600_000,
  );
  const visit = { _id: 'night', ...BOGDAN, projectId: 'casa', date: checkIn, checkIn, checkOut };
  const bootstrap = { status: 'ok', dashboardStats: {}, recentEntries: { rows: [visit] } };
  // Only the bootstrap query gets an answer, with the night visit among its recent entries. Other
  // live queries stay without a result.
  jest.mocked(convex.watchQuery).mockImplementation((name) => ({
    onUpdate: () => () => undefined,
    localQueryResult: () => (name === BOOTSTRAP_QUERY ? bootstrap : undefined) as never,
  }));
  const told = { type: 'overtime_dispute' as const, date: checkIn, message: 'Am stat până la 7:30' };
  jest.spyOn(singleCalls, 'mutation').mockReturnValueOnce(new Promise(() => undefined));
  queue.noteRefused(await queue.enqueue('dispute', { ...told, recordedHours: 0, claimedCheckOut: left }, BOGDAN));
  await showSignedIn(<ContestatiiScreen />);
  await press('Corectează și trimite din nou');
  await press('Trimite contestația');
  await waitFor(() => expect(singleCalls.mutation).toHaveBeenCalled());
  // Zero recorded hours must survive as a value and not be taken for a missing one, and the
  // claimed end must stay on the morning after the day of the dispute.
  expect(await queue.list('dispute')).toMatchObject([{ payload: { recordedHours: 0, claimedCheckOut: left } }]);
  await act(() => phone.time.advance(15_000));
  await queue.drain('dispute', async () => undefined);
});

test('a refused list is reported, and not called empty', async () => {
  const report = jest.spyOn(errorReportingService, 'captureException');
  const refusal = new Error('Server Error');
  // Convex throws a failed query's error when its local result is read, and this watch does the
  // same, once.
  jest.mocked(convex.watchQuery).mockReturnValueOnce({
    onUpdate: () => () => undefined,
    localQueryResult() {
      throw refusal;
    },
  });
  await showSignedIn(<ContestatiiScreen />);
  await screen.findByText(/^Contestațiile nu pot fi verificate acum/);
  // The whole list of calls is compared, so the same refusal must be reported once only, however
  // often the screen renders.
  expect(report.mock.calls).toEqual([[refusal, { source: 'ContestatiiScreen' }]]);
});

test('a dispute that the server refuses can be given up, and only that one', async () => {
  const dispute = (message: string) =>
    queue.enqueue('dispute', { type: 'missing_hours', date: officeTime.now(), message }, BOGDAN);
  // Both disputes have the same type and owner, and only the first is marked as refused.
  const [refused, waiting] = [await dispute('Lipsesc ore'), await dispute('Alt șantier')];
  queue.noteRefused(refused);
  await showSignedIn(<ContestatiiScreen />);
  await press(/^Scoate de pe telefon: Contestație · Ore lipsă/);
  // Declining the question must leave both disputes in the queue. Only the second round confirms.
  await press('Păstrează');
  expect(await queue.list('dispute')).toHaveLength(2);
  await press(/^Scoate de pe telefon: Contestație · Ore lipsă/);
  await press('Da, șterge');
  await waitUntilGone(() => screen.queryAllByText(/^Serverul a refuzat/));
  expect(await queue.list('dispute')).toEqual([waiting]);
});
