import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { showSignedIn } from '@/components/testing';
import { convex } from '@/services/foundation/convex';
import { InboxRoute } from './InboxScreen';
import { MessageContextRoute } from './MessageContextScreen';

jest.mock('expo-router', () => ({ router: {}, Redirect: 'Redirect' }));

const PATIENCE = { timeout: 10_000 };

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

test('a phone that holds nothing to write about says so, and offers its list anew', async () => {
  phone.network.disconnect();
  await showSignedIn(<MessageContextRoute />);
  await screen.findByText('Nicio conversație disponibilă aici', {}, PATIENCE);
});
