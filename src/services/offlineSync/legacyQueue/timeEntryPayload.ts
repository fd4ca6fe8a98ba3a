/*
 * Brings time entry payloads to one set of names and units and then judges whether they can be
 * sent. Normalizing returns a copy, whereas validating may fill in the date on the very entry it
 * is given. The checks read snake_case names and count in milliseconds, so a payload with older
 * names or times in seconds has to be normalized first.
 */
import type { PlainRecord } from '@/utils/plainData';
import { romaniaMidnightOf } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';

const DAY_MS = 86_400_000;
const DAY_HOURS = 24;
/** A smaller time is one in seconds. */
const FIRST_MILLISECOND_TIME = 10_000_000_000;

const CAMEL_NAMES: Readonly<Record<string, string>> = {
  workerId: 'worker_id',
  projectId: 'project_id',
  checkIn: 'check_in',
  checkOut: 'check_out',
  hoursWorked: 'hours_worked',
  locationCheckOut: 'location_check_out',
  idempotencyKey: 'idempotency_key',
  operationId: 'operation_id',
};
const TIMES = ['check_in', 'check_out', 'date', 'created_at'];

/** The one form of what several versions wrote. */
export function normalizeTimeEntryData(data: PlainRecord): PlainRecord {
  const entry = { ...data };
  for (const [camelName, name] of Object.entries(CAMEL_NAMES)) {
    // A snake_case value that is already there wins, even if it is null; the camelCase one then
    // stays in the entry untouched.
    if (entry[camelName] === undefined || entry[name] !== undefined) continue;
    entry[name] = entry[camelName];
    delete entry[camelName];
  }
  for (const name of TIMES) {
    const time = entry[name];
    // 1,700,000,000 lies below the limit and becomes 1,700,000,000,000. Running this again changes
    // nothing for such a value, since the result is above the limit. Zero is left as it is.
    if (typeof time === 'number' && time && time < FIRST_MILLISECOND_TIME) entry[name] = time * 1000;
  }
  return entry;
}

export type TimeEntryValidation = { valid: true } | { valid: false; error: string };

const isText = (value: unknown) => typeof value === 'string' && value !== '';
/**
 * Zero and NaN count as no time at all, so a check_in of 0 is reported as missing.
 */
const isTime = (value: unknown): value is number => typeof value === 'number' && Boolean(value);
const isTextOrNone = (value: unknown) => value === undefined || value === null || typeof value === 'string';

/**
 * The first element limits a check to one operation. Order matters within the updates: the
 * comparison of check_out with check_in relies on the earlier check having proved that check_out
 * is a number.
 */
type Check = [operation: 'create' | 'update' | 'both', isRight: (entry: PlainRecord) => boolean, error: string];

/** The first that fails is told. */
const CHECKS: readonly Check[] = [
  ['both', ({ worker_id }) => isText(worker_id), 'Missing or invalid worker_id'],
  ['both', ({ project_id }) => isText(project_id), 'Missing or invalid project_id'],
  ['create', ({ check_in }) => isTime(check_in), 'Missing or invalid check_in timestamp'],
  ['update', ({ check_out }) => isTime(check_out), 'Missing or invalid check_out timestamp'],
  [
    'update',
    ({ check_in, check_out }) => !check_in || (check_out as number) > (check_in as number),
    'check_out must be after check_in',
  ],
  [
    'update',
    ({ hours_worked: hours }) => (hours ?? null) === null || (typeof hours === 'number' && hours <= DAY_HOURS),
    'hours_worked cannot exceed 24 hours',
  ],
  ['update', ({ hours_worked }) => !((hours_worked as number) < 0), 'hours_worked cannot be negative'],
  [
    'both',
    ({ date }) => !isTime(date) || date <= phoneTime.now() + DAY_MS,
    'Date cannot be more than 1 day in the future',
  ],
  ['both', ({ location }) => isTextOrNone(location), 'Invalid location type'],
  ['both', ({ notes }) => isTextOrNone(notes), 'Invalid notes type'],
];

/** Gives a new entry without a day the one of its check-in. */
export function validateTimeEntryData(entry: PlainRecord, operation: 'create' | 'update'): TimeEntryValidation {
  // Done before the checks, so that the derived day is checked as well. It changes the caller's
  // object, and a check-in push later reads the date from that same payload.
  if (operation === 'create' && !isTime(entry.date) && isTime(entry.check_in)) {
    entry.date = romaniaMidnightOf(entry.check_in);
  }
  const failed = CHECKS.find(([of, isRight]) => (of === 'both' || of === operation) && !isRight(entry));
  return failed ? { valid: false, error: failed[2] } : { valid: true };
}
