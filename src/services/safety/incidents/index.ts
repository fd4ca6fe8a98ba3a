/*
 * Builds the runtime that the app shares, joining the default database's outbox, the stored open
 * sessions, the accident detector and the server call made in the worker's name.
 */
import { offlineV2Store, SafetyIncidentOutboxRepository } from '@/database/offlineV2';
import { callAs } from '@/services/foundation/callAs';
import { accidentDetectionService } from '../fallDetection/accidentDetectionService';
import { SafetyIncidentRuntime } from './runtime';

export const safetyIncidentRuntime = new SafetyIncidentRuntime({
  getOutbox: () => SafetyIncidentOutboxRepository.fromDefaultDatabase(),
  getOpenSession: (companyId, workerId) => offlineV2Store.getOpenEntryForWorker(companyId, workerId),
  detector: accidentDetectionService,
  sendReport: (worker, report) => callAs(worker, 'safetyIncidents:reportIncident', report),
});
