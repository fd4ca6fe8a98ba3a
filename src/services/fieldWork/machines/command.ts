/*
 * Describes a command for a site machine and decides whether a stored or new one is sound. Each
 * door has a table of rules for its payload, and isCommandOf checks the outer fields first, then
 * the payload against the table of its door. The small rule builders at the top are combined into
 * those tables. The checks answer true or false and change nothing.
 */
import { isRecord, type PlainRecord } from '@/utils/plainData';

export interface SiteMachineCommandScope {
  companyId: string;
  workerId: string;
  equipmentId: string;
}

export interface SiteMachineConfirmation {
  id: string;
  /** The server had applied the operation before. */
  replayed: boolean;
}

/** What a site chief can do to a machine. */
export type Door = 'hours' | 'inspect' | 'defect' | 'found' | 'handover' | 'release' | 'keep';

export interface SiteMachineCommand extends SiteMachineCommandScope {
  version: 1;
  /** Where the machine was when the command was made. */
  projectId: string;
  door: Door;
  operationId: string;
  /**
   * Must equal operationId, or isCommandOf refuses the command.
   */
  idempotencyKey: string;
  payload: PlainRecord;
  confirmation: SiteMachineConfirmation | null;
}

export const MOST_HOURS = 24;
export const MOST_LITRES = 10_000;
export const SHORTEST_REASON = 3;
export const LONGEST_NOTE = 1_000;
export const LONGEST_RELEASE_NOTE = 500;

type Rule = (value: unknown) => boolean;

const textUpTo = (most: number) => (value: unknown) => typeof value === 'string' && value.length <= most;
/**
 * The least length is counted after trimming, the most before it: "ab " is three characters long
 * and still fails a least of 3.
 */
const filledText = (least: number, most: number) => (value: unknown) =>
  textUpTo(most)(value) && (value as string).trim().length >= least;
const wholeFrom = (least: number) => (value: unknown) => Number.isSafeInteger(value) && (value as number) >= least;
/**
 * Only undefined counts as left out. A null goes on to the rule, so notes: null is refused.
 */
const optional = (rule: Rule) => (value: unknown) => value === undefined || rule(value);
/**
 * Zero is refused and the upper bound allowed: of 24 hours, 24 passes and 24.01 does not.
 */
const metric = (most: number) => optional((value) => typeof value === 'number' && value > 0 && value <= most);

export const isId = filledText(1, 768);
const reason = filledText(SHORTEST_REASON, LONGEST_NOTE);
const time = wholeFrom(1);
const revision = wholeFrom(0);

/**
 * A payload may hold no field that its door does not list here, so a new field has to be added to
 * the table before a command can carry it.
 */
const PAYLOADS: Record<Door, Record<string, Rule>> = {
  hours: {
    occurredAt: time,
    hoursUsed: metric(MOST_HOURS),
    fuelUsed: metric(MOST_LITRES),
    taskId: optional(isId),
    notes: optional(textUpTo(LONGEST_NOTE)),
  },
  inspect: {
    verdict: (value) => value === 'functional' || value === 'defective',
    note: reason,
    inspectedAt: time,
    expectedRevision: revision,
  },
  defect: { reason, occurredAt: time, expectedRevision: revision },
  found: { reason, occurredAt: time, expectedCustodyRevision: revision },
  handover: { toWorkerId: isId, expectedCustodyRevision: revision, reason, occurredAt: time },
  release: { note: optional(textUpTo(LONGEST_RELEASE_NOTE)) },
  keep: {},
};

/**
 * Works in both directions: no field without a rule, and no rule skipped. A missing field reaches
 * its rule as undefined, so it passes only where the rule is optional.
 */
function hasExactly(record: unknown, rules: Record<string, Rule>): record is PlainRecord {
  return (
    isRecord(record) &&
    Object.keys(record).every((field) => Object.hasOwn(rules, field)) &&
    Object.entries(rules).every(([field, rule]) => rule(record[field]))
  );
}

/**
 * Further fields are allowed here, unlike in hasExactly.
 */
export function isSiteMachineConfirmation(value: unknown): value is SiteMachineConfirmation {
  return isRecord(value) && isId(value.id) && typeof value.replayed === 'boolean';
}

export function isCommandOf(scope: SiteMachineCommandScope, command: unknown): command is SiteMachineCommand {
  const isSound = hasExactly(command, {
    companyId: (value) => value === scope.companyId,
    workerId: (value) => value === scope.workerId,
    equipmentId: (value) => value === scope.equipmentId,
    version: (value) => value === 1,
    projectId: isId,
    // Asks for an own key, so that an inherited name such as "constructor" is not taken for a
    // door.
    door: (value) => typeof value === 'string' && Object.hasOwn(PAYLOADS, value),
    operationId: isId,
    idempotencyKey: isId,
    payload: isRecord,
    confirmation: (value) => value === null || isSiteMachineConfirmation(value),
  });
  // Has to come before the payload check, which looks up the rules by a door that must be known by
  // then.
  if (!isSound || command.idempotencyKey !== command.operationId) return false;
  const { door, payload } = command;
  if (!hasExactly(payload, PAYLOADS[door as Door])) return false;
  // Both measures are optional in the table, but a report of hours needs at least one: {
  // occurredAt: 1 } alone is refused.
  return door !== 'hours' || (payload.hoursUsed ?? payload.fuelUsed) !== undefined;
}
