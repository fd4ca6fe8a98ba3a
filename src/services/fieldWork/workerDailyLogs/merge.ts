import { finiteOrNull } from '@/utils/plainData';
import { refusedCaption } from '../outboxWords';
import type { QueuedFieldAction } from './partners';

/** One entry of the worker's site journal. */
export interface WorkerDailyLog {
  _id: string;
  operationId?: string;
  projectId?: string;
  date: number;
  createdAt?: number;
  weather?: string;
  temperature?: number;
  workDescription?: string;
  issues?: string;
  notes?: string;
  photos?: unknown[];
  /** Of an entry that the backend does not list yet, how far it has come; of the others, what the backend says. */
  syncState?: 'accepted' | 'review' | 'failed' | 'local';
  /** Only of a failed one that the server has refused: why, and what now. */
  refusal?: string;
}

export const DAILY_LOG_ACTION = 'daily_log_create';

/** The backend's entries and those that it does not list yet, newest first. */
export function mergeWorkerDailyLogs({
  remote,
  local,
  companyId,
  workerId,
  projectId,
}: {
  remote: readonly WorkerDailyLog[];
  local: readonly QueuedFieldAction[];
  companyId: string | null;
  workerId: string | null;
  projectId: string | null;
}): WorkerDailyLog[] {
  if (!companyId || !workerId) return [];
  const listed = remote.filter((log) => log.projectId === projectId);
  const listedIds = new Set(listed.flatMap(({ _id, operationId }) => [`entry:${_id}`, `operation:${operationId}`]));
  const waiting = local.filter(
    (action) =>
      action.companyId === companyId &&
      action.workerId === workerId &&
      action.actionType === DAILY_LOG_ACTION &&
      (!projectId || projectOf(action) === projectId) &&
      !listedIds.has(`operation:${action.operationId}`) &&
      !(action.canonicalEntityId && listedIds.has(`entry:${action.canonicalEntityId}`)),
  );
  const timeOf = ({ createdAt, date }: WorkerDailyLog) => Number(createdAt ?? date);
  return [...listed, ...waiting.flatMap(toDailyLog)].sort((one, other) => timeOf(other) - timeOf(one));
}

function projectOf({ subject }: QueuedFieldAction): string | undefined {
  return subject.projectId ?? subject.subjectId ?? undefined;
}

/** None for an entry whose day cannot be told. */
function toDailyLog(action: QueuedFieldAction): WorkerDailyLog[] {
  const { operationId, occurredAt, payload } = action;
  const date = finiteOrNull(payload.date ?? occurredAt);
  if (date === null) return [];
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  const syncState = syncStateOf(action);
  return [
    {
      _id: `local:${operationId}`,
      operationId,
      projectId: projectOf(action),
      date,
      createdAt: occurredAt,
      weather: text(payload.weather),
      temperature: finiteOrNull(payload.temperature) ?? undefined,
      workDescription: text(payload.workDescription),
      issues: text(payload.issues),
      notes: text(payload.notes),
      syncState,
      refusal:
        syncState === 'failed' && action.failureDisposition === 'permanent'
          ? refusedCaption(action, 'request')
          : undefined,
    },
  ];
}

function syncStateOf({
  serverReceiptStatus: receipt,
  failureDisposition: failure,
  state,
}: QueuedFieldAction): WorkerDailyLog['syncState'] {
  if (receipt === 'accepted' || receipt === 'duplicate') return 'accepted';
  if (receipt === 'review_required' || failure === 'review_required') return 'review';
  return failure || state === 'dead_letter' ? 'failed' : 'local';
}
