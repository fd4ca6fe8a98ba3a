/*
 * Finds, for a pending row that is a refused report, the stopped entry of the same operation, and
 * words it for the worker.
 */
import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import { isRefusedReport } from '@/database/mobileAgentV1/states';
import { useMobileCopy } from '@/i18n';
import { refusalWords } from '@/services/fieldWork/outboxWords';
import { describeEntry } from '@/services/refusals';
import { useStoppedEntries } from './useStoppedEntries';

export interface RefusedReport {
  operationId: string;
  /** Enough for the worker to tell the office what it was. */
  what: string;
  reason: string | null;
}

export function useRefusedReport(row: PendingTaskTransition | undefined): RefusedReport | undefined {
  const { locale } = useMobileCopy();
  const report = row && isRefusedReport(row) ? row : null;
  // The read is paused for other rows, so a list of tasks costs no search through the stopped
  // entries. Until the entry is found the result is undefined.
  const entry = useStoppedEntries(!report).answer?.find(({ operationId }) => operationId === report?.operationId);
  if (!report || !entry) return undefined;
  const { operationId, title, name } = describeEntry(entry, [], locale);
  return { operationId, what: `${title} · ${name}`, reason: refusalWords(entry) };
}
