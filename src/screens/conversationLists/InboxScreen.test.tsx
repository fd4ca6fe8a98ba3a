/*
 * Checks what the inbox and the subject list tell the worker when the network is missing, when a
 * refresh fails and when there is nothing to list. The screens are rendered for a signed-in worker
 * on a simulated phone, with single server and bridge functions replaced. Texts are awaited
 * because the screens read their data asynchronously.
 */
import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { offlineDb } from '@/database/asyncStorageDb';
import { convex } from '@/services/foundation/convex';
import * as bridge from '@/services/mobileAgent/bridge';
import { InboxRoute } from './InboxScreen';
import { MessageContextRoute } from './MessageContextScreen';

jest.mock('expo-router', () => ({ router: {}, Redirect: 'Redirect' }));
// A plain copy of the real module, so that jest.spyOn can replace single functions while the
// others stay real.
jest.mock('@/services/mobileAgent/bridge', () => ({
  __esModule: true,
  ...jest.requireActual('@/services/mobileAgent/bridge'),
}));
/** The backend says nothing: the test's process would go on trying to reach it. */
jest
  .spyOn(convex, 'watchQuery')
  .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });

/**
 * Well above the testing library's default of one second.
 */
const PATIENCE = { timeout: 10_000 };

/** A page opens it, and nobody waits for it there: it would still begin after the last test. */
beforeAll(() => offlineDb.initialize());

// The mocked server would answer with an empty list from the start, so the first wording can only
// come from the missing network. Connecting then changes the text on the same mounted screen.
test('only the server says that there is no conversation: a phone without a network does not know', async () => {
  jest.spyOn(convex, 'query').mockResolvedValue({ enabled: true, view: 'office', hasMore: false, messages: [] });
  phone.network.disconnect();
  await showSignedIn(<InboxRoute />);
  await screen.findByText('Mesajele nu sunt disponibile acum', {}, PATIENCE);
  expect(screen.queryByText('Nicio conversație încă')).toBeNull();

  act(() => phone.network.connect());
  await screen.findByText('Nicio conversație încă', {}, PATIENCE);
  expect(screen.queryByText('Mesajele nu sunt disponibile acum')).toBeNull();
});

test('a list of which the office has more to hand over says that it could not be read again, until it was', async () => {
  const failure = 'Lista nu a putut fi actualizată. Încearcă din nou.';
  const pull = { status: 'ok', subjectSyncAvailable: true, subjectHasMore: true };
  jest.spyOn(bridge, 'hasMobileAgentRelease1FieldSubjectsLeft').mockResolvedValue(true);
  jest
    .spyOn(bridge, 'listMobileAgentRelease1ConversationDestinations')
    .mockResolvedValue({ subjects: [], inbox: [], partial: false });
  // The rejection is used up first although it is chained last: the first wake fails, and the
  // later ones report that more subjects remain.
  jest
    .spyOn(bridge, 'handleMobileAgentRelease1Wake')
    .mockResolvedValue({ status: 'completed', details: { pull } } as never)
    .mockRejectedValueOnce(new Error('Server Error'));
  await showSignedIn(<MessageContextRoute />);
  await screen.findByText(/^Lista este parțială/, {}, PATIENCE);
  await screen.findByText(failure, {}, PATIENCE);
  await press('Actualizează lista');
  await waitUntilGone(() => screen.queryAllByText(failure));
  // The failure has gone, but the list is still partial, so this note must outlive it.
  screen.getByText(/^Lista este parțială/);
});

// Nothing is mocked for the list here; the phone is offline before the screen first renders.
test('a phone that holds nothing to write about says so, and offers its list anew', async () => {
  phone.network.disconnect();
  await showSignedIn(<MessageContextRoute />);
  await screen.findByText('Nicio conversație disponibilă aici', {}, PATIENCE);
});
