import { useAuthStore, workerIdsOf } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

/** For whom diagnostics are brought together. */
export interface DiagnosticsOwner {
  companyId: string | null;
  workerId: string | null;
  sessionGeneration: number | null;
  /** Every id under which the phone's records know this person. */
  ids: readonly string[];
}

export function readDiagnosticsOwner(): DiagnosticsOwner {
  const { companyId, workerId, sessionGeneration } = captureSession();
  return { companyId, workerId, sessionGeneration, ids: workerIdsOf(useAuthStore.getState()) };
}

const WORKER_FIELD = /worker_?id$/i;
const WORKERS_FIELD = /worker_?ids$/i;
const COMPANY_FIELD = /company_?id$/i;

export const isWorkerField = (name: string) => WORKER_FIELD.test(name);

/** The worker ids that a field holds: one, or a list of them. */
export function workerIdsIn(name: string, value: unknown): string[] {
  if (WORKERS_FIELD.test(name) && Array.isArray(value)) return value.flatMap((id) => trimmedOrNull(id) ?? []);
  return WORKER_FIELD.test(name) ? [trimmedOrNull(value)].flatMap((id) => id ?? []) : [];
}

/** What a text holds when it is JSON of a record or a list. */
export function parseJsonText(text: string): object | null {
  if (!/^\s*[[{]/.test(text)) return null;
  const parsed: unknown = attempt(() => JSON.parse(text));
  return typeof parsed === 'object' ? parsed : null;
}

interface Sifted {
  value: unknown;
  /** The value itself names somebody else, or something within it does. */
  isForeign: boolean;
  holdsForeign: boolean;
}

/**
 * A phone is shared, and much of what it keeps does not go with the worker. Answers plain data without the list entries
 * that name another worker or company anywhere, and with null in place of other records that do.
 */
export function withoutForeignRecords<T>(data: T, owner: DiagnosticsOwner): T {
  const isSomebodyElse = ([name, value]: [string, unknown]): boolean => {
    if (workerIdsIn(name, value).some((id) => !owner.ids.includes(id))) return true;
    const id = trimmedOrNull(value);
    return COMPANY_FIELD.test(name) && id !== null && id !== owner.companyId;
  };

  const sift = (value: unknown): Sifted => {
    if (typeof value === 'string') {
      const parsed = parseJsonText(value);
      if (!parsed) return { value, isForeign: false, holdsForeign: false };
      const within = sift(parsed);
      const own = JSON.stringify(within.value);
      // The text stays as it was written where all of it may stay.
      const isWhole = own === JSON.stringify(parsed);
      return { value: isWhole ? value : own, isForeign: within.isForeign || within.holdsForeign, holdsForeign: false };
    }
    if (Array.isArray(value)) {
      const own = value.map(sift).filter((entry) => !entry.isForeign && !entry.holdsForeign);
      return { value: own.map((entry) => entry.value), isForeign: false, holdsForeign: false };
    }
    if (!isRecord(value)) return { value, isForeign: false, holdsForeign: false };
    const fields = Object.entries(value).map(([name, field]) => [name, sift(field)] as const);
    return {
      value: Object.fromEntries(fields.map(([name, field]) => [name, field.isForeign ? null : field.value])),
      isForeign: Object.entries(value).some(isSomebodyElse),
      holdsForeign: fields.some(([, field]) => field.isForeign || field.holdsForeign),
    };
  };

  const { value, isForeign } = sift(data);
  return (isForeign ? null : value) as T;
}

/** Answers a check that throws once somebody else is signed in, or nobody any more. */
export function holdSignedInOwner(): () => void {
  const session = captureSession();
  return () => {
    const isSame = session.workerId === null ? captureSession().workerId === null : session.isCurrent();
    if (!isSame) throw new Error('runtime_health_auth_scope_changed');
  };
}
