import type { NativeManualFallbackAnswer, NativeManualFallbackCommand } from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { answerWithin } from '@/utils/timeLimit';
import type { Call } from './call';

const NATIVE_COMMAND_LIMIT_MS = 5000;

/** What the core answers within the limit. Afterwards the outcome is open: the core goes on, and the ledger hears of it. */
async function withNativeAuthorityTimeout(
  command: Promise<NativeManualFallbackAnswer>,
  limitMs: number,
  label: string,
): Promise<NativeManualFallbackAnswer> {
  const answer = await answerWithin(command, limitMs);
  return answer ?? { progress: 'pending_unknown', reason: `${label}_timeout_progress_unknown` };
}

/** Asks the core to put a check-in or check-out on record. */
export function submitToCore(
  { site, projectId, projectName, workerId, operationId, owner }: Call,
  label: string,
  command: NativeManualFallbackCommand,
): Promise<NativeManualFallbackAnswer> {
  const submitted = attendanceCoreModule.submitManualFallback({
    siteId: site.id,
    siteName: site.name,
    projectId,
    projectName,
    workerId,
    companyId: owner.companyId,
    sessionGeneration: owner.sessionGeneration,
    operationId,
    ...command,
  });
  return withNativeAuthorityTimeout(submitted, NATIVE_COMMAND_LIMIT_MS, label);
}

/** How the core names what it recorded. */
export function nativeIdsOf({ operationId, outboxId }: NativeManualFallbackAnswer) {
  const textOrAbsent = (value: unknown) => (typeof value === 'string' ? value : undefined);
  return { nativeOperationId: textOrAbsent(operationId), nativeOutboxId: textOrAbsent(outboxId) };
}
