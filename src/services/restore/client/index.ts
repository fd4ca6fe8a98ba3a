/*
 * Builds the app's restore client by connecting it to the platform's crypto, the recovery service,
 * the server and the live ledger. The client decides what to call and when; the functions here
 * only pass the calls on.
 */
import { crypto } from '#platform/crypto';
import { readSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { convex } from '@/services/foundation/convex';
import { attendanceRecoveryService, readRecoveryAssignmentQuery, sendRecoveryMutation } from '@/services/recovery';
import { createAttendanceRestoreClient } from '@/services/recovery/restoreClient';
import { restoreActivationKey } from '../activation/activationRecord';
import { openLiveLedger } from '../liveLedger';
import { createRecoveryRestoreIntentStore } from './intentStore';

const nameOf = (name: string) => `attendanceRecoveryRestores:${name}`;

/** The worker's requests for a copy of his old phone, as the server knows them and as this phone keeps them. */
export const attendanceRestoreService = createAttendanceRestoreClient({
  authority: (options) => attendanceRecoveryService.getRestoreAuthority(options),
  randomId: () => crypto.randomUuid(),
  digest: (text) => crypto.sha256(text),
  storage: {
    // The ledger is asked for on each call and not held, so loading this module opens no database.
    read: async (key) => createRecoveryRestoreIntentStore(await openLiveLedger()).read(key),
    compareAndSet: async (key, expected, next) =>
      createRecoveryRestoreIntentStore(await openLiveLedger()).compareAndSet(key, expected, next),
  },
  // The presence of the activation record is the whole answer; its content is not looked at.
  isActivated: async (restoreId) =>
    (await readSchemaMeta(await openLiveLedger(), restoreActivationKey({ restoreId }))) !== null,
  remote: {
    query: (name, args) => readRecoveryAssignmentQuery(convex.watchQuery(nameOf(name), args)),
    mutation: (name, args) => sendRecoveryMutation(nameOf(name), args),
  },
});
