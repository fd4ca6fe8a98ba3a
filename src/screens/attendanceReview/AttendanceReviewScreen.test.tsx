/*
 * Renders the review screen over a mocked offline sync service and checks what the worker reads
 * after a retry, without a network, after a failed read and after a change of worker. A table at
 * the end checks the wording of reasons without rendering.
 */
import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { CARMEN, signInAs } from '@/services/notifications/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { AttendanceReviewItem } from '@/services/offlineSync/reviewItems';
import { AttendanceReviewScreen } from './AttendanceReviewScreen';
import { humanizeReason } from './reviewWording';

jest.mock('expo-router', () => ({ router: {} }));

const item = (id: string, changes: Partial<AttendanceReviewItem> = {}): AttendanceReviewItem => ({
  ...{ id, source: 'offline_v2', operation: 'CHECKIN_CREATE', recordId: id, projectId: 'bloc', projectName: 'Bloc A' },
  ...{ movedAt: null, eventAt: Date.UTC(2026, 5, 10, 5), reasonCode: 'network', reasonMessage: null, retryCount: 8 },
  requeueSafe: true,
  ...changes,
});
/**
 * The last item shares its record with the first, so four items count as three attendances. It is
 * also the one that cannot be resent.
 */
const ITEMS = [
  item('a'),
  item('b'),
  item('c'),
  item('d', { recordId: 'a', operation: 'checkout', requeueSafe: false }),
];

const read = jest.spyOn(offlineSyncService, 'getAttendanceReviewItems');
const retry = jest.spyOn(offlineSyncService, 'retryAttendanceReviewItems');

// Nothing requeued counts as a failure even when none failed, and one failure among three
// outweighs the two that went through.
test.each([
  [{ requeued: 3, failed: 0 }, 'Am retrimis 3 pontaje. Dacă rămân aici, le rezolvă firma.'],
  [{ requeued: 1, failed: 0 }, 'Am retrimis 1 pontaj. Dacă rămâne aici, îl rezolvă firma.'],
  [{ requeued: 0, failed: 0 }, 'Sincronizarea nu a putut fi reluată.'],
  [{ requeued: 2, failed: 1 }, 'Sincronizarea nu a putut fi reluată.'],
])('says that it resent only what it resent: %j', async (answer, message) => {
  read.mockResolvedValue(ITEMS);
  retry.mockResolvedValue({ ...answer, skipped: 0 });
  await showSignedIn(<AttendanceReviewScreen />);
  await screen.findByText('3 pontaje au nevoie de verificare.');
  await press('Încearcă sincronizarea din nou');
  await screen.findByText(message);
  // Only the ids marked requeueSafe are handed over; "d" stays out.
  expect(retry).toHaveBeenLastCalledWith(['a', 'b', 'c']);
  expect(screen.getAllByText(/^Am retrimis|nu a putut fi reluată/)).toHaveLength(1);
});

test('says without a network that the attendance is still to be sent', async () => {
  read.mockResolvedValue(ITEMS);
  retry.mockResolvedValue({ requeued: 3, failed: 0, skipped: 0 });
  await showSignedIn(<AttendanceReviewScreen />);
  // Cut only after the screen is up. The retry still reports three requeued, so the network alone
  // changes the message.
  phone.network.disconnect();
  await press('Încearcă sincronizarea din nou');
  await screen.findByText('Fără internet. Trimiterea reîncepe automat.');
  phone.network.connect();
});

test('an unreadable list is not an empty one, and the next worker never sees this one', async () => {
  read.mockRejectedValue(new Error('locked'));
  await showSignedIn(<AttendanceReviewScreen />);
  await screen.findByText('Nu am putut verifica pontajele');
  // Leaves only the item that cannot be resent, so the retry button must be missing.
  read.mockResolvedValue(ITEMS.slice(3));
  await press('Încearcă din nou');
  await screen.findByText('Ieșire din tură');
  // 05:00 UTC in June is 08:00 in Romania.
  screen.getByText('Bloc A · 10 iun., 08:00');
  expect(screen.queryByText('Încearcă sincronizarea din nou')).toBeNull();

  // A read that never ends keeps the next worker's screen loading, so a card still visible could
  // only be the previous worker's.
  read.mockReturnValue(new Promise(() => undefined));
  act(() => signInAs(CARMEN));
  expect(screen.queryByText('Ieșire din tură')).toBeNull();
});

// A known open shift code wins over a message about a timeout. Without a message the code is
// searched instead, while "Refused" hides the code network_error and leads to the general wording.
test.each([
  ['multiple_open_entries', 'timeout', 'Firma are deja o tură a ta'],
  ['rejected', 'Session is INVALID', 'Sesiunea a expirat'],
  ['departure_unknown', 'needs support review', 'Nu știm când ai plecat'],
  ['network_error', null, 'Nu a ajuns la server'],
  ['network_error', 'Refused', 'Această înregistrare'],
])('%s with the message %s is put in plain words', (reasonCode, reasonMessage, beginning) => {
  expect(humanizeReason({ reasonCode, reasonMessage })).toMatch(beginning);
});
