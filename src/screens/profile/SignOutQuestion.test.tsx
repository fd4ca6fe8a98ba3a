/*
 * Renders the sign-out dialog for a signed-in worker and checks which of its explanations appear.
 * The mocked reading of waiting attendance varies in two ways: whether a visit is still open and
 * whether something is unsent.
 */
import { screen, waitFor } from '@testing-library/react-native';
import { showSignedIn } from '@/components/testing';
import { convex } from '@/services/foundation/convex';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { SignOutQuestion } from './SignOutQuestion';

jest.mock('@/services/workerSession/waitingAttendance');

test.each([
  ['has finished without a network', null, true, true],
  ['is still at work, since he can send his departure first', { projectName: 'Bloc A', since: 0 }, true, false],
  ['has nothing left on the phone', null, false, false],
])('whoever signs out and %s reads accordingly that the firm lacks his departure', async (_, visit, isUnsent, told) => {
  // The stubbed watch has no result and never calls back, so no answer of the server plays a part
  // here.
  jest
    .spyOn(convex, 'watchQuery')
    .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });
  const read = jest.mocked(readWaitingAttendance).mockResolvedValue({ visit, isUnsent });
  await showSignedIn(<SignOutQuestion onClose={() => undefined} onConfirm={() => undefined} />);
  await waitFor(() => expect(read).toHaveBeenCalled());
  await screen.findByText(visit ? /^Ești încă pontat la Bloc A/ : /Pontajele nesincronizate rămân salvate/);
  // `+told` makes 1 or 0 of the flag, so one assertion covers both presence and absence.
  await waitFor(() =>
    expect(screen.queryAllByText(/Plecarea e salvată pe telefon, dar firma nu a primit-o/)).toHaveLength(+told),
  );
});
