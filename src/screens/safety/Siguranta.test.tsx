/*
 * Mounts the safety screen for a signed-in worker with the query client replaced by fixed answers.
 * Both cases check that unknown sites are reported as unverified, whether the network or the
 * office is the cause.
 */
import { phone } from '@simulator/testing/phone';
import { screen } from '@testing-library/react-native';
import { showSignedIn } from '@/components/testing';
import { convex } from '@/services/foundation/convex';
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { Siguranta } from './Siguranta';

jest.mock('expo-router', () => ({ router: {} }));
// It would go on looking for a server.
jest.mock('@/hooks/useBackendConnected', () => ({ useBackendConnected: () => false }));

test('without a network the screen does not say for ever that it is checking the sites', async () => {
  // An undefined local result stands for a query that has had no answer yet, and the update
  // callback is never called.
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    onUpdate: () => () => undefined,
    localQueryResult: () => undefined,
  });
  phone.network.disconnect();
  await showSignedIn(<Siguranta />);
  await screen.findByText('Locațiile atribuite nu au putut fi verificate. Revino după reconectare.');
});

test('a worker whose office does not tell his sites is not said to have none', async () => {
  // Queries not listed here answer with an empty list. The safety records do arrive, but empty.
  const answers: Record<string, unknown> = {
    [BOOTSTRAP_QUERY]: { status: 'disabled' },
    'ssm:getMySafetyForSession': { training: [], eip: [] },
  };
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
    onUpdate: () => () => undefined,
    localQueryResult: () => answers[name] ?? [],
  }));
  phone.network.connect();
  await showSignedIn(<Siguranta />);
  // Waiting for the empty training register proves that the records were drawn, so the sites
  // notice is checked beside them and not in place of them.
  await screen.findByText('Niciun instructaj înregistrat');
  screen.getByText('Locațiile atribuite nu au putut fi verificate. Revino după reconectare.');
});
