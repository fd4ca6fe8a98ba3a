/*
 * Holds the parts that kill.test.ts runs in a process of their own, because each can end in the
 * death of that process. What they leave in the phone's folder is all the test has to look at.
 */
import { phone } from '@simulator/testing/phone';
import { mobileAgentV1SqliteClient, mobileAgentV1Store as store } from '.';
import { fieldAction, ME, photo, reply } from './testing/samples';
import type { PulledPageInput } from './types';

/** The process dies right before the first write that is more than the given number. */
export async function storePage(page: PulledPageInput, writesToLive: number): Promise<void> {
  // Migrations write as well, so they must be over before the writes are counted.
  await mobileAgentV1SqliteClient.initialize();
  phone.storage.setFaults([{ store: 'databases', operation: 'write', after: writesToLive, effect: 'die' }]);
  await store.persistPulledPage(page);
}

export async function saveWorkAndDie(): Promise<void> {
  await store.enqueueWorkerReply(reply('reply', { body: 'Betonul vine la ora opt' }));
  await store.enqueueFieldAction(fieldAction('action'));
  await store.recordTaskWorkerEvent({ scope: ME, taskId: 'wall', eventType: 'started', eventId: 'event' });
  await store.enqueueMediaManifest(photo('photo'));
  await store.saveDocumentConfirmation(ME, 'signing', { signatureData: 'strokes' });
  // SIGKILL cannot be caught, so no connection is closed in good order.
  process.kill(process.pid, 'SIGKILL');
}
