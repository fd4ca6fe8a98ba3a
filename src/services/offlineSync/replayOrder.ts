/*
 * Puts a batch of outbox rows into an order in which nothing is sent before what it builds on.
 * Rows are sorted by owner and age, then each gets its dependencies: earlier events of its visit,
 * and an interruption that its payload names. Rounds over the owners then take the oldest row of
 * each that is ready. What is never ready ends in the caller's held list with a reason.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

/**
 * A row is held for one reason only. An unreadable payload goes before a bad link, a bad link
 * before a shared operation id, and "dependency_cycle_or_blocked" is left for rows that have no
 * fault of their own.
 */
export type HoldReason =
  | 'dependency_operation_ambiguous'
  | 'dependency_payload_unreadable'
  | 'dependency_identity_invalid'
  | 'dependency_identity_conflict'
  | 'dependency_cycle_or_blocked';

export interface HeldRow {
  item: OutboxRowV2;
  reason: HoldReason;
}

/** What a row waits for: others of the same batch, or somebody who looks into it. */
interface Dependencies {
  rows: OutboxRowV2[];
  hold?: HoldReason;
}

const PRECEDENCE: Record<string, number | undefined> = {
  checkin_create: 0,
  session_interrupted: 1,
  checkout_update: 2,
};

function precedenceOf({ eventType }: OutboxRowV2): number {
  // An event type that is not in the table comes last in its visit, after the check-out.
  return PRECEDENCE[eventType] ?? 3;
}

function compareTexts(a: string, b: string): number {
  // Compares by code units and not by language, so the order does not depend on the phone's
  // settings.
  return a < b ? -1 : Number(a > b);
}

function isOfSameOwner(a: OutboxRowV2, b: OutboxRowV2): boolean {
  return a.companyId === b.companyId && a.workerId === b.workerId;
}

function byOwnerAndAge(a: OutboxRowV2, b: OutboxRowV2): number {
  // A result of 0 falls through to the next criterion. Company and worker have to come first,
  // because the search for the first row of each owner relies on an owner's rows standing
  // together.
  const byOwner = compareTexts(a.companyId, b.companyId) || compareTexts(a.workerId, b.workerId);
  return byOwner || a.createdAt - b.createdAt || compareTexts(a.outboxId, b.outboxId);
}

function isOfSameVisit(a: OutboxRowV2, b: OutboxRowV2): boolean {
  return a.entryId === b.entryId && a.sessionId === b.sessionId;
}

function earlierOfSameVisit(row: OutboxRowV2, own: OutboxRowV2[]): OutboxRowV2[] {
  // Rows without these ids would all look like one visit and wait for each other.
  if (!row.entryId || !row.sessionId) return [];
  // Strictly smaller: two check-ins of one visit do not wait for each other, which would leave
  // both blocked.
  return own.filter((other) => isOfSameVisit(other, row) && precedenceOf(other) < precedenceOf(row));
}

/** The interruption that a row continues or ends, when it travels in the same batch. */
function namedInterruption(row: OutboxRowV2, payload: PlainRecord, rows: OutboxRowV2[]): Dependencies {
  const { dependsOnInterruption: named } = payload;
  const isNamed = named !== undefined && named !== null;
  if (isNamed && !(isRecord(named) && typeof named.operationId === 'string')) {
    return { rows: [], hold: 'dependency_identity_invalid' };
  }
  // A link in the payload wins; resolvesInterruptionOperationId is read only when there is none.
  const link = isRecord(named) ? named : null;
  const operationId = link ? link.operationId : payload.resolvesInterruptionOperationId;
  if (operationId === undefined || operationId === null) return { rows: [] };
  if (trimmedOrNull(operationId) === null) return { rows: [], hold: 'dependency_identity_invalid' };

  const candidates = rows.filter((other) => other.operationId === operationId);
  // Not in this batch means nothing to wait for, so the row may go out.
  if (candidates.length === 0) return { rows: [] };
  // A link needs to name only the operation; an identity that it leaves out agrees with anything.
  const agrees = (expected: unknown, actual: string) => !expected || expected === actual;
  // The candidates come from all owners, so an operation id that only another owner's row bears
  // leads to a conflict and not to "nothing to wait for". Without a link the interruption must be
  // of the row's own visit: out:b that resolves "op stop:a" finds one candidate but no match, and
  // is held.
  const matches = candidates.filter(
    (other) =>
      isOfSameOwner(other, row) &&
      other.eventType === 'session_interrupted' &&
      (link
        ? agrees(link.idempotencyKey, other.idempotencyKey) &&
          agrees(link.mobileSessionId, other.sessionId) &&
          agrees(link.mobileSegmentId, other.entryId)
        : isOfSameVisit(other, row)),
  );
  return matches.length === 1 ? { rows: matches } : { rows: [], hold: 'dependency_identity_conflict' };
}

function dependenciesOf(row: OutboxRowV2, rows: OutboxRowV2[]): Dependencies {
  const own = rows.filter((other) => isOfSameOwner(other, row));
  // Rows of different owners may share an operation id without being ambiguous.
  const isAmbiguous = own.some((other) => other !== row && other.operationId === row.operationId);
  const hold = isAmbiguous ? 'dependency_operation_ambiguous' : undefined;
  const earlier = earlierOfSameVisit(row, own);

  const payload = attempt<unknown>(() => JSON.parse(row.payloadJson || '{}'));
  // An empty text counts as an empty object, but a list or broken JSON is held. Nothing can be
  // said of what such a row depends on.
  if (!isRecord(payload)) return { rows: earlier, hold: 'dependency_payload_unreadable' };
  const interruption = namedInterruption(row, payload, rows);
  return { rows: [...earlier, ...interruption.rows], hold: interruption.hold ?? hold };
}

/**
 * The rows that may be sent now, each after those of the batch that it builds on, and one of each owner in turn.
 * All others go to the held list, with what is wrong.
 */
export function orderOfflineV2OutboxForReplay(rows: readonly OutboxRowV2[], held: HeldRow[] = []): OutboxRowV2[] {
  const sorted = [...rows].sort(byOwnerAndAge);
  const dependencies = new Map(sorted.map((row) => [row, dependenciesOf(row, sorted)]));
  // Needs the sorted batch: a row begins a new owner when the one before it belongs to somebody
  // else.
  const firstOfEach = sorted.filter((row, index) => index === 0 || !isOfSameOwner(row, sorted[index - 1]!));
  const ordered = new Set<OutboxRowV2>();

  const nextOfSameOwner = (first: OutboxRowV2) =>
    sorted.find((row) => {
      const { rows: before, hold } = dependencies.get(row)!;
      // A held row never enters the ordered set, so whatever waits for it is never ready either,
      // and neither are rows that wait for each other in a circle.
      return isOfSameOwner(row, first) && !ordered.has(row) && !hold && before.every((other) => ordered.has(other));
    });
  let sizeBefore: number;
  // A round adds at most one row per owner, so one with a long backlog does not keep the others
  // waiting. Each round either adds a row or is the last, which bounds the loop by the size of the
  // batch.
  do {
    sizeBefore = ordered.size;
    for (const first of firstOfEach) {
      const next = nextOfSameOwner(first);
      if (next) ordered.add(next);
    }
  } while (ordered.size > sizeBefore);

  for (const item of sorted) {
    if (ordered.has(item)) continue;
    held.push({ item, reason: dependencies.get(item)!.hold ?? 'dependency_cycle_or_blocked' });
  }
  return [...ordered];
}
