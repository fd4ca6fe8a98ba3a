import type { PlainRecord } from '@/utils/plainData';
import type { ReliabilityErrorCode } from './errorCatalogue';
import type { FallbackStepId } from './retryPolicies';

/** Operation types are plain texts: these are the common ones, not all. */
export const RELIABILITY_OPERATION_TYPES = [
  'checkin',
  'checkout',
  'sync_push',
  'sync_pull',
  'location_fix',
  'activity_update',
  'background_recovery',
] as const;

export const RELIABILITY_STAGES = ['start', 'attempt', 'fallback', 'success', 'failed'] as const;

export type ReliabilityStage = (typeof RELIABILITY_STAGES)[number];

/** One step of one operation. */
export interface ReliabilityEvent {
  operationId: string;
  type: string;
  stage: ReliabilityStage;
  attempt: number;
  fallbackStep?: FallbackStepId;
  errorCode?: ReliabilityErrorCode;
  retryable?: boolean;
  timestamp: number;
  metadata?: PlainRecord;
}
