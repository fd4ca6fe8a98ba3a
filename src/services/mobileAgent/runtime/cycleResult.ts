/*
 * Describes what one sync cycle reports, and turns the promise of a step into such a report. A
 * step that ran gives its counts under 'ok' or the text of its error; an event drain that was held
 * back gives a reason instead.
 */
import type { MobileAgentPullNegotiation } from '@/database/mobileAgentV1';
import { errorText } from '@/utils/errorText';
import type { MobileAgentExecutionSummary } from './executor';

type Reported<Counts> = ({ status: 'ok' } & Counts) | { status: 'error'; error: string };

export interface PullCounts {
  inserted: number;
  duplicates: number;
  cancellations: number;
  negotiation: MobileAgentPullNegotiation;
  runtimeEnabled: boolean;
  subjectSyncAvailable: boolean;
  /**
   * Null when the page brought no subjectSync; false means that one came and announced no more.
   */
  subjectHasMore: boolean | null;
  appliedSubjects: number;
  staleSubjects: number;
}

export interface DrainCounts {
  sent: number;
  deadLettered: number;
}

export interface SkippedDrain {
  status: 'skipped';
  reason: 'runtime_disabled' | 'negotiation_not_ready' | 'runtime_unknown';
}

export type MobileAgentPullSummary = Reported<PullCounts>;
export type MobileAgentDrainSummary = Reported<DrainCounts>;

export interface MobileAgentCycleResult {
  pull: MobileAgentPullSummary;
  execution: MobileAgentExecutionSummary;
  commandReceipts: MobileAgentDrainSummary;
  fieldActions: MobileAgentDrainSummary;
  /**
   * Only the event outboxes can be skipped, since receipts and field actions are tried in a
   * blocked cycle too.
   */
  taskEvents: MobileAgentDrainSummary | SkippedDrain;
  notificationEvents: MobileAgentDrainSummary | SkippedDrain;
}

/** A step that fails keeps none of the others from running. */
export function reported<Counts>(step: Promise<Counts>): Promise<Reported<Counts>> {
  return step.then(
    (counts) => ({ status: 'ok', ...counts }),
    (error) => ({ status: 'error', error: errorText(error) }),
  );
}
