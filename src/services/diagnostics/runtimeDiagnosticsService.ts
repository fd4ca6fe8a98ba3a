/*
 * Keeps a journal of application events: recording completes and redacts an event and puts it into
 * a buffered log in memory, which writes it to chunk files after a delay or on a flush. Reading
 * joins the newest stored lines with the events still in memory and filters the result. The ids of
 * the current run and session come from the shared run context, read from its cache so that
 * recording never has to wait.
 */
import { files } from '#platform/files';
import { redactSecretsDeep, redactSecretsInString } from '@/config/redaction';
import { attempt } from '@/utils/attempt';
import { dropUndefined, isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { BufferedLog } from './bufferedLog';
import { DIAGNOSTICS_DIRECTORY, LOG_BOUNDS, readNewestChunkLines } from './files';
import { runContextService } from './runContext/runContextService';
import { RUNTIME_DIAGNOSTICS_EVENT_SCHEMA_VERSION } from './schemas';

export type RuntimeEventSeverity = 'info' | 'warning' | 'error';

/** Something that happened to the application: a link, a screen, a choice of the worker. */
export interface RuntimeDiagnosticsEvent {
  runId: string | null;
  schemaVersion: typeof RUNTIME_DIAGNOSTICS_EVENT_SCHEMA_VERSION;
  ts: number;
  source: string;
  event: string;
  severity: RuntimeEventSeverity;
  routeId: string | null;
  sessionId: string | null;
  runtimeSessionId: string | null;
  category?: string;
  operationId: string | null;
  details: Record<string, unknown> | null;
}

/**
 * The schema version cannot be passed in; whatever else is left out gets a default in `record`.
 */
export type RuntimeEventInput = Pick<RuntimeDiagnosticsEvent, 'source' | 'event'> &
  Partial<Omit<RuntimeDiagnosticsEvent, 'schemaVersion'>>;

export interface RuntimeEventFilter {
  runId?: string | null;
  sessionId?: string | null;
  source?: string | null;
  limit?: number;
}

const FLUSH_DELAY_MS = 1200;

function eventsDirectory(): string | null {
  const documents = files.documentsDirectory();
  // Without a documents directory there is nothing to read, and `getRecent` answers from memory
  // alone.
  return documents && `${documents}${DIAGNOSTICS_DIRECTORY}runtime-events/`;
}

/**
 * Gives a list so that `flatMap` drops a spoilt line without a trace. Only being an object is
 * checked, not the members.
 */
function parseEvent(line: string): RuntimeDiagnosticsEvent[] {
  const event: unknown = attempt(() => JSON.parse(line));
  return isRecord(event) ? [event as unknown as RuntimeDiagnosticsEvent] : [];
}

/** A short trail of what the application did and showed, kept on the phone. None of its operations ever fails. */
export class RuntimeDiagnosticsService {
  private readonly log = new BufferedLog<RuntimeDiagnosticsEvent>({
    directory: eventsDirectory,
    prefix: 'runtime',
    delayMs: FLUSH_DELAY_MS,
  });

  /**
   * Synchronous, so it takes the run context as it is at this moment and does not wait for a turn
   * there. An id from the caller wins, but null counts as left out: `runId: null` still gets the
   * id of the run under way. A `ts` that is missing, NaN or infinite becomes the current time.
   */
  record(input: RuntimeEventInput): RuntimeDiagnosticsEvent {
    const event: RuntimeDiagnosticsEvent = dropUndefined({
      runId: input.runId ?? runContextService.getCachedContext()?.runId ?? null,
      schemaVersion: RUNTIME_DIAGNOSTICS_EVENT_SCHEMA_VERSION,
      ts: Number.isFinite(input.ts) ? input.ts! : phoneTime.now(),
      source: input.source,
      event: input.event,
      severity: input.severity ?? 'info',
      routeId: redactSecretsInString(input.routeId ?? null),
      sessionId: input.sessionId ?? runContextService.getCachedActiveSession()?.sessionId ?? null,
      runtimeSessionId: input.runtimeSessionId ?? runContextService.getCachedRuntimeSession()?.sessionId ?? null,
      category: input.category,
      operationId: input.operationId ?? null,
      details: redactSecretsDeep(input.details ?? null),
    });
    // Secrets have to be gone by now: the buffer feeds both the files and `getRecent`.
    this.log.add(event);
    return event;
  }

  /** Answers when everything recorded so far has been written. */
  async flush(_reason: string): Promise<void> {
    await this.log.flush();
  }

  /** Oldest first. Events that are being written just then are missing: whoever needs each one flushes before. */
  async getRecent({
    runId,
    sessionId,
    source,
    limit = 50,
  }: RuntimeEventFilter = {}): Promise<RuntimeDiagnosticsEvent[]> {
    // Copied before the first wait, so events recorded during the read do not slip into this
    // answer.
    const pending = [...this.log.pending];
    const directory = eventsDirectory();
    // Reads as many lines as the bounds allow, not `limit`: the filter comes later, and the wanted
    // events may lie far back.
    const stored = directory ? await readNewestChunkLines(directory, LOG_BOUNDS.maxLines) : [];
    const isWanted = (event: RuntimeDiagnosticsEvent) =>
      (runId == null || event.runId === runId) &&
      (sessionId == null || event.sessionId === sessionId) &&
      (source == null || event.source === source);
    // Stored events are older than pending ones, so joining them in this order keeps the oldest
    // first. The limit counts matches and takes the newest. It is at least 1, because `slice(-0)`
    // would return the whole list.
    return [...stored.flatMap(parseEvent), ...pending].filter(isWanted).slice(-Math.max(1, limit));
  }
}

export const runtimeDiagnosticsService = new RuntimeDiagnosticsService();
