/*
 * Defines the session records and the pure steps between them. A runtime window is built first and
 * a QA run is built under it, carrying the window's id as parent; both then move forward by
 * touching, which yields a new copy and leaves the old one as it was. Two translations lead out:
 * one for callers who ask about a QA run, one for the native core. Nothing is stored here, so the
 * caller has to keep the session it gets back.
 */
import { phoneTime } from '@/utils/time';
import { DIAGNOSTICS_SESSION_SCHEMA_VERSION } from '../schemas';

export type RuntimeTrigger = 'app_boot' | 'qa_entry';
export type QaRunTrigger = 'qa_deep_link' | 'qa_route' | 'manual';

/** The time of one process, or one QA run within it. */
export interface DiagnosticsSession {
  /** A QA run's id is the run's. */
  sessionId: string;
  schemaVersion: typeof DIAGNOSTICS_SESSION_SCHEMA_VERSION;
  sessionType: 'runtime_window' | 'qa_scenario';
  status: 'active';
  startedAt: number;
  trigger: RuntimeTrigger | QaRunTrigger;
  parentSessionId: string | null;
  /**
   * A window carries its own id here, a run that of the window it began in.
   */
  runtimeSessionId: string;
  blockId: string | null;
  rowId: string | null;
  scenarioId: string | null;
  /** Without its secrets. */
  rawUrl: string | null;
  lastTouchedAt: number;
  expiresAt: number;
  source: string;
}

export interface DiagnosticsSessionState {
  runtimeSession: DiagnosticsSession | null;
  activeSession: DiagnosticsSession | null;
}

/** What callers learn of the QA run that is under way. */
export interface QaRunContext {
  runId: string;
  blockId: string | null;
  rowId: string | null;
  scenarioId: string | null;
  startedAt: number;
  lastTouchedAt: number;
  expiresAt: number;
  /**
   * Holds the session's `trigger`, not its `source`.
   */
  source: QaRunTrigger;
  rawUrl: string | null;
}

const HOUR_MS = 3_600_000;
/**
 * Counted from the last touch, not from the start: touched at 10:00, a window expires at 18:00 and
 * a run at 16:00.
 */
const WINDOW_MS = { runtime_window: 8 * HOUR_MS, qa_scenario: 6 * HOUR_MS };

type SessionInput = Pick<
  DiagnosticsSession,
  'sessionId' | 'sessionType' | 'trigger' | 'source' | 'parentSessionId' | 'runtimeSessionId'
> &
  Partial<Pick<DiagnosticsSession, 'blockId' | 'rowId' | 'scenarioId' | 'rawUrl'>>;

/**
 * The clock is read once, so `startedAt` and `lastTouchedAt` are equal in a new session. Optional
 * members that are left out become null, which keeps them present in the stored JSON.
 */
export function buildSession(input: SessionInput): DiagnosticsSession {
  const now = phoneTime.now();
  return {
    sessionId: input.sessionId,
    schemaVersion: DIAGNOSTICS_SESSION_SCHEMA_VERSION,
    sessionType: input.sessionType,
    status: 'active',
    startedAt: now,
    trigger: input.trigger,
    parentSessionId: input.parentSessionId,
    runtimeSessionId: input.runtimeSessionId,
    blockId: input.blockId ?? null,
    rowId: input.rowId ?? null,
    scenarioId: input.scenarioId ?? null,
    rawUrl: input.rawUrl ?? null,
    lastTouchedAt: now,
    expiresAt: now + WINDOW_MS[input.sessionType],
    source: input.source,
  };
}

/**
 * Null passes through, so callers can touch both sessions of a state without asking which exist.
 * `startedAt` stays; only the last touch and the expiry move.
 */
export function touchSession<T extends DiagnosticsSession | null>(session: T): T {
  if (!session) return session;
  const lastTouchedAt = phoneTime.now();
  return { ...session, lastTouchedAt, expiresAt: lastTouchedAt + WINDOW_MS[session.sessionType] };
}

export function toQaRunContext(session: DiagnosticsSession | null): QaRunContext | null {
  // Covers null as well as a runtime window: neither is a run.
  if (session?.sessionType !== 'qa_scenario') return null;
  const { sessionId: runId, blockId, rowId, scenarioId, startedAt, lastTouchedAt, expiresAt, rawUrl } = session;
  // The type also allows the triggers of a window, but only QA runs get this far, and they are
  // built with a QaRunTrigger.
  const source = session.trigger as QaRunTrigger;
  return { runId, blockId, rowId, scenarioId, startedAt, lastTouchedAt, expiresAt, source, rawUrl };
}

/** What the native core stamps on its own records. */
export function toNativeContext(runtime: DiagnosticsSession, active: DiagnosticsSession | null) {
  // The run goes before the window. Run `r` in window `w` gives sessionId and runId `r`, with `w`
  // as parent and runtimeSessionId. The window alone gives sessionId `w`, and null for runId and
  // parent.
  const current = active ?? runtime;
  const { sessionId, sessionType, blockId, rowId, scenarioId, trigger, startedAt, lastTouchedAt, expiresAt } = current;
  return {
    bootSessionId: runtime.sessionId,
    runtimeSessionId: runtime.sessionId,
    activeSessionId: sessionId,
    activeSessionType: sessionType,
    parentSessionId: active ? (active.parentSessionId ?? runtime.sessionId) : null,
    blockId,
    rowId,
    scenarioId,
    runId: active ? sessionId : null,
    sessionId,
    sessionType,
    trigger,
    startedAt,
    lastTouchedAt,
    expiresAt,
  };
}
