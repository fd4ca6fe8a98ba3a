/*
 * Checks that an office answer, taken with the services connected but no screen drawn, sets the
 * override for invented positions.
 */
import { getAutoMockLocationGateOverride } from '@/config/featureFlags';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { takeOfficeAnswer } from '@/services/workerSession/officeAnswer';
import { captureSession } from '@/store/signedIn';
import { connectWorkerSession } from './workerSession';

test('whether invented positions count is the office’s word, also with the application closed', async () => {
  await sessionStoreStarted();
  signIn();
  connectWorkerSession();
  const gates = [];
  // The empty configuration comes last, after true, so null proves that a missing word clears the
  // earlier one.
  for (const config of [{ autoMockLocationGateEnabled: false }, { autoMockLocationGateEnabled: true }, {}]) {
    await takeOfficeAnswer({ status: 'ok', config }, captureSession());
    gates.push(getAutoMockLocationGateOverride());
  }
  expect(gates).toEqual([false, true, null]);
});
