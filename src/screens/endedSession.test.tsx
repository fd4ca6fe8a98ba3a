/*
 * Checks that screens reached by a link stop showing a worker's data once the session needs a new
 * sign-in, and that an open kiosk is an exception for attendance review. The data comes from faked
 * or queued items on the phone, while the server stays silent. Each test first waits for its data
 * to appear and then flips the shared auth store, so that a text's absence means it was taken away
 * and not that it never came.
 */
import { act, screen } from '@testing-library/react-native';
import type { ComponentType } from 'react';
import { showSignedIn } from '@/components/testing';
import { convex } from '@/services/foundation/convex';
import { BOGDAN } from '@/services/notifications/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { pendingSubmissionsService } from '@/services/submissions';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { AttendanceReviewScreen } from './attendanceReview/AttendanceReviewScreen';
import { ContestatiiScreen } from './disputes/ContestatiiScreen';
import { UtilajSefScreen } from './machines/machine/UtilajSefScreen';

jest.mock('expo-router', () => ({ router: {}, useLocalSearchParams: () => ({ equipmentId: 'excavator' }) }));

beforeAll(async () => {
  // The watched query has no result and never updates, and the plain query never settles, so no
  // server answer can supply the texts looked for.
  const silent = { onUpdate: () => () => undefined, localQueryResult: () => undefined };
  jest.spyOn(convex, 'watchQuery').mockReturnValue(silent);
  jest.spyOn(convex, 'query').mockReturnValue(new Promise(() => undefined));
  const visit = { id: 'a', recordId: 'a', projectName: 'Bloc A', operation: 'CHECKIN_CREATE', reasonCode: 'network' };
  jest.spyOn(offlineSyncService, 'getAttendanceReviewItems').mockResolvedValue([visit as never]);
  const dispute = { type: 'missing_hours' as const, date: Date.now(), message: 'Lipsesc ore' };
  // The dispute has to be queued before it can be noted as refused, which is what the disputes
  // screen reports.
  pendingSubmissionsService.noteRefused(await pendingSubmissionsService.enqueue('dispute', dispute, BOGDAN));
});

// Each row gives a name for the title, the screen, a text shown during the session and the text
// that replaces it.
test.each<[string, ComponentType, RegExp, RegExp]>([
  ['attendance', AttendanceReviewScreen, /^Bloc A/, /^Intră în cont/],
  ['disputes', ContestatiiScreen, /^Serverul a refuzat/, /^Intră în cont/],
  ['a machine', UtilajSefScreen, /^Fără internet/, /^Nu mai ai acces/],
])('a link opens %s to nobody on a phone whose session is over', async (_, Screen, isHis, isSaid) => {
  await showSignedIn(<Screen />);
  await screen.findByText(isHis);
  act(() => useAuthStore.setState({ needsReLogin: true }));
  screen.getByText(isSaid);
  expect(screen.queryByText(isHis)).toBeNull();
  // The store outlives a test, so the flag is set back for the next one.
  act(() => useAuthStore.setState({ needsReLogin: false }));
});

test('a kiosk whose manager has to sign in again still shows what its company must look at', async () => {
  await showSignedIn(<AttendanceReviewScreen />);
  // The kiosk is opened before the flag changes, so the visit stays on the screen; leaving it with
  // the flag still set is what removes the visit.
  await act(noteKioskOpened);
  act(() => useAuthStore.setState({ needsReLogin: true }));
  await screen.findByText(/^Bloc A/);
  await act(noteKioskLeft);
  expect(screen.queryByText(/^Bloc A/)).toBeNull();
  act(() => useAuthStore.setState({ needsReLogin: false }));
});
