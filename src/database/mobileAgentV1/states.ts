import type { MobileAgentCommandState, MobileAgentOutboxState, PendingTaskTransition } from './types';

const WAITING: readonly (MobileAgentCommandState & MobileAgentOutboxState)[] = ['pending', 'retry_waiting'];
const ACTIVE: typeof WAITING = [...WAITING, 'processing'];

/** Of a command of the office, and of whatever goes to the office. From first to last each set holds the one before. */
export const AGENT_STATES = {
  waiting: WAITING,
  /** Or it is being run, or sent, right now. */
  active: ACTIVE,
  /** Or it was given up. */
  unfinished: [...ACTIVE, 'dead_letter'] as typeof WAITING,
};

export const COMMAND_STATES = {
  /** Not run yet, and not closed for good: a cancellation still closes it, and a new sign-in takes it over. */
  open: [...WAITING, 'ignored_wrong_session'] as readonly MobileAgentCommandState[],
  /** Nobody has to look at it any more. */
  settled: [
    'succeeded',
    'ignored_expired',
    'ignored_cancelled',
    'ignored_wrong_device',
    'ignored_wrong_session',
  ] as readonly MobileAgentCommandState[],
};

/** What a worker has ticked on a task's list. */
export const STEPS_EVENT = 'steps_submitted_v1';
export const REPORT_EVENT = 'completion_submitted';

type Earlier = Pick<PendingTaskTransition, 'eventType' | 'state'>;

/** Its worker has it again, and the next one takes its place. */
export const isRefusedReport = ({ eventType, state }: Earlier) => eventType === REPORT_EVENT && state === 'dead_letter';

/**
 * One change of a task waits for the server at a time. Only behind his ticks another may wait: a report is not held back
 * until a network comes. Further ticks take the place of those that wait.
 */
export const mayWaitBehind = (earlier: Earlier, eventType?: unknown) =>
  isRefusedReport(earlier) || (earlier.eventType === STEPS_EVENT && eventType !== STEPS_EVENT);
