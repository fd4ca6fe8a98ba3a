import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import { isRefusedReport } from '@/database/mobileAgentV1/states';
import { useMobileCopy } from '@/i18n';
import { refusalWords } from '@/services/fieldWork/outboxWords';
import { taskPendingHint, taskPendingLabel } from '@/services/fieldWork/pendingTransitions';
import { describeEntry } from '@/services/refusals';
import { useStoppedEntries } from './useStoppedEntries';

/** As the card shows it in which all entries are that the office lacks, in the words of its task's page. */
export function useRefusedReport(row: PendingTaskTransition | undefined) {
  const { locale } = useMobileCopy();
  const report = row && isRefusedReport(row) ? row : null;
  const entry = useStoppedEntries(!report).answer?.find(({ operationId }) => operationId === report?.operationId);
  if (!report || !entry) return undefined;
  const caption = [refusalWords(entry), taskPendingHint(report)].filter(Boolean).join(' ');
  const words = { label: taskPendingLabel(report), caption, tone: 'refused', canRetry: false } as const;
  return { ...describeEntry(entry, [], locale), canCorrect: true, words };
}
