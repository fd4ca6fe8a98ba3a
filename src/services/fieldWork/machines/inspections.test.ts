/*
 * Plays a worker's day against the simulated backend: sign in, one inspection with a network, two
 * without, then the connection returns. It shows that inspections queued on the phone are all
 * accepted in turn and that the machine ends with the last verdict. This depends on each
 * inspection naming the right expected revision.
 */
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import * as bridge from '@/services/mobileAgent/bridge';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { inspectionRevisionOf } from './inspections';

const { backend } = withSyncEngine();
const { excavator: subjectId } = DEMONSTRATION.machines;

async function inspect(verdict: 'functional' | 'defective', note: string) {
  const machine = (await bridge.getMobileAgentRelease1FieldSubject('equipment', subjectId))!;
  // Read before recording, because inspections already made on the phone raise the revision that
  // the next one must expect.
  const actions = await bridge.listMobileAgentRelease1FieldActions();
  await bridge.recordMobileAgentRelease1FieldAction({
    actionType: 'equipment_inspection',
    subject: machine.subject,
    payload: { verdict, note, expectedRevision: inspectionRevisionOf(machine.payload, actions) },
  });
}

test('of the inspections of a day without a network the last one stands, also after an earlier one', async () => {
  const link = backend().controls.createSignInLink({ workerId: DEMONSTRATION.workers.ion });
  await useAuthStore.getState().loginWithToken(link);
  await bridge.ensureMobileAgentRelease1Configured().publishCapabilities();
  await bridge.handleMobileAgentRelease1Wake();
  await inspect('functional', 'Verificat');
  // The first inspection has to be done before the network goes, so that the later two follow one
  // the server already has.
  await until(async () => expect(await states()).toEqual(['done']));
  phone.network.disconnect();
  await inspect('functional', 'Verificat dimineața');
  // Made offline like the one before it. If the first inspection expected revision n, the second
  // expects n + 1 and this one n + 2, counted from the listed actions.
  await inspect('defective', 'Frâna nu ține');
  phone.network.connect();
  await bridge.handleMobileAgentRelease1Wake();
  await until(async () => expect(await states()).toEqual(['done', 'done', 'done']));
  const machine = backend().change((db) => db.get('equipment', subjectId)!);
  expect(machine.inspection).toMatchObject({ verdict: 'defective', note: 'Frâna nu ține' });
});

/**
 * May stand below the test that uses it, since the test body runs only after the whole module has
 * been evaluated.
 */
const states = async () => (await bridge.listMobileAgentRelease1FieldActions()).map(({ state }) => state);
