import { offlineV2Store, SafetyIncidentOutboxRepository } from '@/database/offlineV2';
import { convex } from '@/services/foundation/convex';
import { accidentDetectionService } from '../fallDetection/accidentDetectionService';
import { SafetyIncidentRuntime } from './runtime';

export const safetyIncidentRuntime = new SafetyIncidentRuntime({
  getOutbox: () => SafetyIncidentOutboxRepository.fromDefaultDatabase(),
  getOpenSession: (companyId, workerId) => offlineV2Store.getOpenEntryForWorker(companyId, workerId),
  detector: accidentDetectionService,
  sendReport: (args) => convex.mutation('safetyIncidents:reportIncident', args),
});
