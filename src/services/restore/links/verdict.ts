import type { LinkOutcome } from '../types';

/** What a record is worth, and the ids under which other records find it. */
export interface LinkVerdict {
  outcome: LinkOutcome;
  reason?: string;
  entry_id?: string;
  server_entry_id?: string | null;
  /** Of a native record whose operation is gone: the fact by which its visit is to find it. */
  session_id?: string;
  operation_id?: string;
  event_type?: string;
}

/** The first rule that a record breaks: a person has to look at it. All other failures stop the stage. */
export class LinkIssue extends Error {}

export function demandOfLink(condition: unknown, reason: string): asserts condition {
  if (!condition) throw new LinkIssue(reason);
}

export const isTime = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;

export const isTimeFrom = (earliest: unknown, value: unknown): value is number =>
  isTime(value) && value >= Number(earliest);
