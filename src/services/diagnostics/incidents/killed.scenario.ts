/*
 * Gives a test two steps to run in separate processes of one phone. The first signs a worker in,
 * cuts the network and captures an incident; the second reconnects, signs a worker in and sends
 * what waits for that worker. The second step finds only what the first left in the phone's
 * storage.
 */
import '@simulator/testing/buildSettings';
import { phone } from '@simulator/testing/phone';
import { mark } from '@simulator/testing/scenario';
import { OfflineSyncService, replaceOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';
import { captureCompleteSession } from '@/store/signedIn';
import { diagnosticsUploadService } from '../upload/diagnosticsUploadService';
import { diagnosticsIncidentStore } from './store';

export async function raise(link: string) {
  await useAuthStore.getState().loginWithToken(link, { takesOver: true });
  phone.network.disconnect();
  await diagnosticsIncidentStore.captureIncident({
    captureOwner: captureCompleteSession(),
    class: 'tracking_engine_blocked',
    severity: 'high',
    entityType: 'surface',
    entityId: 'fresh_native_runtime',
    reasonCode: 'permission_background_missing',
    sessionId: null,
  });
  // The capture is awaited first, so a process killed at this mark is past its attempt to store
  // the incident.
  await mark('raised');
}

/** What the next synchronisation of this worker sends of it. */
export async function sync(link: string, { diesBeforeItIsMarked = false } = {}) {
  phone.network.connect();
  await useAuthStore.getState().loginWithToken(link, { takesOver: true });
  replaceOfflineSyncPartners({ diagnosticsUploadService });
  await diagnosticsIncidentStore.initialize();
  const fault = { store: 'keyValue', operation: 'write', matching: 'diagnostics_incident', effect: 'die' } as const;
  // Set after `initialize` has read the queue, so the process dies at the write that would record
  // the sending.
  if (diesBeforeItIsMarked) phone.storage.setFaults([fault]);
  return new OfflineSyncService().syncDiagnosticsIncidents();
}
