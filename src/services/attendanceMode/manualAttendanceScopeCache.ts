import { type KeyValueStore, keyValue } from '#platform/keyValue';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { isAnswerBefore } from '@/services/workerSession/officeAnswer';
import { isSameSignIn, type SignIn } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { isRecord, type PlainRecord, recordsOf } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { getPontajAssignedProjectScope, type ManualAttendanceScope } from './assignedProjectScope';

interface ManualAttendanceOwner {
  companyId: string;
  workerId: string;
  sessionGeneration: number;
}

interface ManualAttendanceScopeRecord {
  version: 1;
  owner: ManualAttendanceOwner;
  /** When the server gave the answer behind it; 1 when that was never known. */
  generatedAt: number;
  /** The scope ends with the session that brought it. */
  expiresAt: number;
  assignmentRevision: string | null;
  /** Null: the server's last word is that none stands for this owner. */
  scope: ManualAttendanceScope | null;
}

const STORAGE_KEY = '@manual_attendance_scope_v1';
const LONGEST_TEXT = 65_536;
const LONGEST_ID = 256;
const LONGEST_REVISION = 8192;
const MOST_PROJECTS = 100;

const isTextUpTo = (longest: number) => (value: unknown) =>
  typeof value === 'string' && value !== '' && value.length <= longest && value === value.trim();
const isId = isTextUpTo(LONGEST_ID);
const isRevision = isTextUpTo(LONGEST_REVISION);
const isPositiveInteger = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

function isOwner(owner: unknown): owner is ManualAttendanceOwner {
  return isRecord(owner) && isId(owner.companyId) && isId(owner.workerId) && isPositiveInteger(owner.sessionGeneration);
}

const ownerOf = ({ companyId, workerId, sessionGeneration }: ManualAttendanceOwner): ManualAttendanceOwner => ({
  companyId,
  workerId,
  sessionGeneration,
});

const emptyRecord = (owner: ManualAttendanceOwner, generatedAt: number): ManualAttendanceScopeRecord => ({
  version: 1,
  owner: ownerOf(owner),
  generatedAt,
  expiresAt: 0,
  assignmentRevision: null,
  scope: null,
});

/** New records pass through here as well: what could not be read back is never held. */
function decodeRecord(text: string | null): ManualAttendanceScopeRecord | null {
  const stored: unknown = text && text.length <= LONGEST_TEXT ? attempt(() => JSON.parse(text)) : null;
  if (!isRecord(stored) || stored.version !== 1) return null;
  const { owner, generatedAt, expiresAt, assignmentRevision, scope } = stored;
  if (!isOwner(owner) || !isPositiveInteger(generatedAt)) return null;
  if (scope === null) return emptyRecord(owner, generatedAt);

  if (!isPositiveInteger(expiresAt) || expiresAt <= generatedAt || !isRevision(assignmentRevision)) return null;
  if (
    !isRecord(scope) ||
    !isOwner(scope) ||
    !isSameSignIn(scope, owner) ||
    scope.source !== 'authenticated_worker_snapshot'
  )
    return null;
  const { kind, projectIds } = scope;
  if (kind !== 'assigned' && kind !== 'company') return null;
  if (!Array.isArray(projectIds) || projectIds.length > MOST_PROJECTS || !projectIds.every(isId)) return null;
  return {
    version: 1,
    owner: ownerOf(owner),
    generatedAt,
    expiresAt,
    assignmentRevision: assignmentRevision as string,
    scope: {
      ...ownerOf(owner),
      source: 'authenticated_worker_snapshot',
      kind,
      projectIds: [...new Set<string>(projectIds)],
    },
  };
}

const memberOf = (answer: PlainRecord, name: string): PlainRecord => {
  const member = answer[name];
  return isRecord(member) ? member : {};
};

const assignmentRevisionOf = (answer: PlainRecord) => memberOf(answer, 'sectionRevisions').assignmentRev;

/** What became of an answer, and on which of the conditions a missing scope failed. */
function describeState(owner: unknown, answer: PlainRecord | null, accepted: ManualAttendanceScope | null) {
  const given = answer ?? {};
  const [worker, session] = [memberOf(given, 'worker'), memberOf(given, 'session')];
  const revision = assignmentRevisionOf(given);
  const isOwners = (record: PlainRecord, id: unknown) =>
    isOwner(owner) && record.companyId === owner.companyId && id === owner.workerId;
  return {
    ownerAvailable: isOwner(owner),
    responsePresent: answer !== null,
    responseOk: given.status === 'ok',
    generatedAtValid: isPositiveInteger(given.generatedAt),
    expiresAtValid: isPositiveInteger(session.expiresAt),
    sessionExpired: isPositiveInteger(session.expiresAt) && session.expiresAt <= officeTime.now(),
    revisionValid: isRevision(revision),
    revisionLength: typeof revision === 'string' ? revision.length : 0,
    workerMatches: isOwners(worker, worker._id),
    sessionMatches: isOwners(session, session.workerId),
    projectCount: recordsOf(memberOf(given, 'projects').rows).length,
    provenanceValid: isOwner(owner) && getPontajAssignedProjectScope(given, owner, owner.sessionGeneration) !== null,
    acceptedProjectCount: accepted?.projectIds.length ?? 0,
    acceptedScopePresent: accepted !== null,
  };
}

/**
 * Keeps the last list of projects that the server gave a worker, so that attendance by hand stays possible offline and
 * after a restart, for this worker and this sign-in only.
 */
export function createManualAttendanceScopeCache(storage: Pick<KeyValueStore, 'getItem' | 'setItem' | 'removeItem'>) {
  const listeners = new Listeners();
  const inTurn = createChain();
  let held: ManualAttendanceScopeRecord | null = null;
  let revision = 0;
  let hydration: Promise<void> | null = null;
  let latestWrite: Promise<void> = Promise.resolve();
  let loggedState = '';

  function hold(record: ManualAttendanceScopeRecord | null): void {
    held = record;
    revision += 1;
    listeners.tell();
  }

  function select(owner: unknown, answer: PlainRecord | null): ManualAttendanceScopeRecord | null {
    if (!isOwner(owner)) return null;
    const own = isSameSignIn(held?.owner, owner) ? held : null;
    if (!answer) return own;

    const isDated = isPositiveInteger(answer.generatedAt);
    const generatedAt = isDated ? (answer.generatedAt as number) : (own?.generatedAt ?? 1);
    const candidate =
      decodeRecord(
        JSON.stringify({
          version: 1,
          owner,
          generatedAt,
          expiresAt: memberOf(answer, 'session').expiresAt,
          assignmentRevision: assignmentRevisionOf(answer),
          scope: isDated ? getPontajAssignedProjectScope(answer, owner, owner.sessionGeneration) : null,
        }),
      ) ?? emptyRecord(owner, generatedAt);
    const isOutdated =
      own !== null &&
      (isAnswerBefore(candidate.generatedAt, own.generatedAt) ||
        (own.scope === null && candidate.generatedAt === own.generatedAt));
    return answer.status === 'ok' && isOutdated ? own : candidate;
  }

  function logState(owner: unknown, answer: PlainRecord | null): void {
    const state = describeState(owner, answer, select(owner, answer)?.scope ?? null);
    const text = JSON.stringify(state);
    if (text === loggedState) return;
    loggedState = text;
    releaseRuntimeEvidenceService.append({ event: 'manual_assignment_scope_state', ...state }).catch(() => undefined);
  }

  async function store(text: string): Promise<void> {
    try {
      await storage.setItem(STORAGE_KEY, text);
    } catch (error) {
      console.warn('[ManualAttendanceScope] Could not persist the latest assignment');
      // What stands there now may be an older word of the server than the one that could not be written.
      await storage.removeItem(STORAGE_KEY).catch(() => undefined);
      throw error;
    }
  }

  async function load(): Promise<void> {
    const before = revision;
    try {
      const record = decodeRecord(await storage.getItem(STORAGE_KEY));
      if (revision === before) hold(record);
    } catch {
      // The server's next answer takes its place.
    }
  }

  return {
    subscribe: listeners.add,
    /** Grows whenever `get` may answer something else. */
    revision: () => revision,
    /** Loads what was stored, once a process; never fails. */
    hydrate(): Promise<void> {
      hydration ??= load();
      return hydration;
    },
    /** What stands for this owner, a newer answer of the server taken into account. */
    get(owner: SignIn | null, answer: PlainRecord | null | undefined): ManualAttendanceScope | null {
      const selected = select(owner, answer ?? null);
      if (!selected?.scope || selected.expiresAt <= officeTime.now()) return null;
      return { ...selected.scope, projectIds: [...selected.scope.projectIds], validUntil: selected.expiresAt };
    },
    /** Takes up an answer of the server; settles with the latest write, and fails when that one failed. */
    observe(owner: SignIn | null, answer: PlainRecord | null | undefined): Promise<void> {
      logState(owner, answer ?? null);
      const selected = answer ? select(owner, answer) : null;
      if (!selected) return latestWrite;
      const text = JSON.stringify(selected);
      if (text === JSON.stringify(held)) return latestWrite;
      hold(selected);
      latestWrite = inTurn(() => store(text));
      return latestWrite;
    },
  };
}

export const manualAttendanceScopeCache = createManualAttendanceScopeCache(keyValue);
