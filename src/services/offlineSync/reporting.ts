import { redactSecretsInString } from '@/config/redaction';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import {
  type ReleaseRuntimeEvent,
  releaseRuntimeEvidenceService,
} from '@/services/foundation/releaseRuntimeEvidenceService';
import { errorText } from '@/utils/errorText';
import type { PlainRecord } from '@/utils/plainData';
import { extractSyncErrorMessage } from './syncErrors';

/** What a failure says for itself; things thrown that are no errors say nothing. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? redactSecretsInString(errorText(error)) : 'Unknown error';
}

/** A failure's text as it may be kept and shown: the backend's texts can repeat what was sent, session token included. */
export function safeMessageOf(error: unknown): string {
  return redactSecretsInString(extractSyncErrorMessage(error));
}

/** A line in the log that outlives the process. It never keeps the step that writes it from going on. */
export async function logRuntimeEvent(event: ReleaseRuntimeEvent): Promise<void> {
  await releaseRuntimeEvidenceService.append(event).catch(() => undefined);
}

export function reportFailure(error: unknown, context: string, details: PlainRecord = {}): void {
  const reported = error instanceof Error ? error : new Error(messageOf(error));
  errorReportingService.captureException(reported, { context, ...details });
}
