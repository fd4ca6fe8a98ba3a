import { keyValue } from '#platform/keyValue';
import { redactSecretsDeep, redactSecretsInString } from '@/config/redaction';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { timedId } from '../ids';
import { buildQaRunManifest, type QaRunManifest, type QaRunStatus } from '../qaRunManifest';
import { type QaRunEvent, qaRunStore } from '../qaRunStore';
import { QA_EVENT_LOG_SCHEMA_VERSION } from '../schemas';
import { parseQaRunInputFromUrl } from './qaLink';
import {
  buildSession,
  type DiagnosticsSession,
  type DiagnosticsSessionState,
  type QaRunContext,
  type QaRunTrigger,
  type RuntimeTrigger,
  toNativeContext,
  toQaRunContext,
  touchSession,
} from './sessions';

interface QaRunEventInput {
  source: string;
  event: string;
  route?: string | null;
  url?: string | null;
  details?: Record<string, unknown> | null;
  error?: string | null;
}

const STATE_KEY = '@diagnostics_session_state_v2';
const OLDER_CONTEXT_KEY = '@qa_active_diagnostics_run_context_v1';
/** Everything waits its turn, also the bundle that is to tell why the core is silent. */
const NATIVE_LIMIT_MS = 5000;
const NO_SESSIONS: DiagnosticsSessionState = { runtimeSession: null, activeSession: null };

/**
 * Knows which diagnostics session is current. Everything takes turns and waits for the one load of what the earlier
 * process left, so a link that starts the application cannot lose its run to the start.
 */
export class RunContextService {
  private state = NO_SESSIONS;
  private isHydrated = false;
  private readonly chain = createChain();

  /** What an earlier process left open is closed: no run outlives its process. */
  hydrate(): Promise<QaRunContext | null> {
    return this.inTurn(() => this.getCachedContext());
  }

  /** The window of this process, opened by the first call. */
  ensureRuntimeSession(trigger: RuntimeTrigger = 'app_boot'): Promise<DiagnosticsSession> {
    return this.inTurn(() => this.openRuntimeWindow(trigger));
  }

  /** The QA run, else the window of this process. */
  getActiveSession(): Promise<DiagnosticsSession | null> {
    return this.inTurn(() => this.getCachedActiveSession());
  }

  getActiveContext(): Promise<QaRunContext | null> {
    return this.hydrate();
  }

  getCachedRuntimeSession(): DiagnosticsSession | null {
    return this.state.runtimeSession;
  }

  getCachedActiveSession(): DiagnosticsSession | null {
    return this.state.activeSession ?? this.state.runtimeSession;
  }

  getCachedContext(): QaRunContext | null {
    return toQaRunContext(this.state.activeSession);
  }

  /**
   * Begins or goes on with the run of a QA link; null for any other link. One that names no run belongs to the one of
   * its scenario that is under way. Rejects without a manifest.
   */
  ensureRunForUrl(url: string, trigger: QaRunTrigger): Promise<QaRunContext | null> {
    return this.inTurn(async () => {
      const input = parseQaRunInputFromUrl(url);
      if (!input) return null;
      const runtimeSession = await this.openRuntimeWindow('qa_entry');
      const active = this.state.activeSession;
      const isSameRun = !input.isNamed || active?.sessionId === input.runId;
      if (active && isSameRun && active.scenarioId === input.scenarioId) {
        await this.writeState({ runtimeSession, activeSession: touchSession(active) });
      } else {
        const session = buildSession({
          ...input,
          sessionId: input.runId,
          sessionType: 'qa_scenario',
          trigger,
          source: trigger === 'qa_route' ? 'qa_route' : 'root_layout',
          parentSessionId: runtimeSession.sessionId,
          runtimeSessionId: runtimeSession.sessionId,
          rawUrl: redactSecretsInString(input.rawUrl),
        });
        await this.writeState({ runtimeSession: touchSession(runtimeSession), activeSession: session });
        await this.writeManifest(session, { status: 'active', ts: session.startedAt });
      }
      await this.tellNativeCore();
      return this.getCachedContext();
    });
  }

  /** Notes a step of the run under way; null without one. */
  emitEvent(input: QaRunEventInput): Promise<QaRunEvent | null> {
    return this.inTurn(async () => {
      const context = this.getCachedContext();
      if (!context) return null;
      const { runtimeSession, activeSession } = this.state;
      await this.writeState({
        runtimeSession: touchSession(runtimeSession),
        activeSession: touchSession(activeSession),
      });
      const event: QaRunEvent = {
        runId: context.runId,
        schemaVersion: QA_EVENT_LOG_SCHEMA_VERSION,
        ts: phoneTime.now(),
        source: input.source,
        event: input.event,
        route: input.route ?? null,
        url: redactSecretsInString(input.url ?? context.rawUrl),
        details: redactSecretsDeep(input.details ?? null),
        error: redactSecretsInString(input.error ?? null),
      };
      qaRunStore.appendEvent(event);
      return event;
    });
  }

  /** Ends the run under way with its verdict. It stays open when its manifest cannot be written, which rejects. */
  completeRun({ status, source }: { status: 'pass' | 'fail'; source: string }): Promise<QaRunManifest | null> {
    return this.inTurn(async () => {
      const { runtimeSession, activeSession } = this.state;
      if (!activeSession) return null;
      await qaRunStore.materializeEventLog(activeSession.sessionId).catch(() => undefined);
      const manifest = await this.writeManifest(activeSession, { status, source });
      await this.writeState({ runtimeSession: touchSession(runtimeSession), activeSession: null });
      await this.tellNativeCore();
      return manifest;
    });
  }

  private inTurn<T>(task: () => Promise<T> | T): Promise<T> {
    return this.chain(async () => {
      if (!this.isHydrated) {
        this.isHydrated = true;
        await this.closeEarlierRun().catch(() => undefined);
      }
      return task();
    });
  }

  private async closeEarlierRun(): Promise<void> {
    const stored = await keyValue.getItem(STATE_KEY);
    const state: unknown = attempt(() => JSON.parse(stored ?? 'null'));
    const session = isRecord(state) && isRecord(state.activeSession) ? state.activeSession : null;
    if (session?.sessionType === 'qa_scenario' && trimmedOrNull(session.sessionId)) {
      const earlier = session as unknown as DiagnosticsSession;
      await qaRunStore.materializeEventLog(earlier.sessionId).catch(() => undefined);
      await this.writeManifest(earlier, { status: 'abandoned' }).catch(() => undefined);
    }
    await keyValue.multiRemove([STATE_KEY, OLDER_CONTEXT_KEY]);
  }

  private async openRuntimeWindow(trigger: RuntimeTrigger): Promise<DiagnosticsSession> {
    const open = this.state.runtimeSession;
    if (open) {
      const runtimeSession = touchSession(open);
      this.state = { ...this.state, runtimeSession };
      return runtimeSession;
    }
    // The core outlives the process, and its records go on under the id that it holds.
    const held = await answerWithin(attendanceCoreModule.getDiagnosticsRunContext(), NATIVE_LIMIT_MS).catch(() => null);
    const sessionId = trimmedOrNull(held?.runtimeSessionId) ?? trimmedOrNull(held?.bootSessionId) ?? timedId('runtime');
    const runtimeSession = buildSession({
      sessionId,
      sessionType: 'runtime_window',
      trigger,
      source: 'diagnostics_session_service',
      parentSessionId: null,
      runtimeSessionId: sessionId,
    });
    await this.writeState({ runtimeSession, activeSession: null });
    await this.tellNativeCore();
    return runtimeSession;
  }

  /** What the process holds counts, whether or not it could be stored. */
  private async writeState(state: DiagnosticsSessionState): Promise<void> {
    this.state = state;
    await keyValue.setItem(STATE_KEY, JSON.stringify(state)).catch(() => undefined);
  }

  private async tellNativeCore(): Promise<void> {
    const { runtimeSession, activeSession } = this.state;
    if (!runtimeSession) return;
    const context = toNativeContext(runtimeSession, activeSession);
    await answerWithin(attendanceCoreModule.setDiagnosticsRunContext(context), NATIVE_LIMIT_MS).catch(() => undefined);
  }

  private async writeManifest(
    { sessionId: runId, blockId, rowId, scenarioId, rawUrl, startedAt, source }: DiagnosticsSession,
    change: { status: QaRunStatus; source?: string; ts?: number },
  ): Promise<QaRunManifest> {
    const earlier = await qaRunStore.readManifest(runId);
    const ts = change.ts ?? phoneTime.now();
    const manifest = buildQaRunManifest({
      ...{ runId, blockId, rowId, scenarioId, rawUrl },
      startedAt: earlier?.startedAt ?? startedAt,
      status: change.status,
      ts,
      endedAt: change.status === 'active' ? null : ts,
      source: change.source ?? earlier?.source ?? source,
      artifactExport: earlier?.artifactExport,
    });
    await qaRunStore.writeManifest(manifest);
    return manifest;
  }
}

export const runContextService = new RunContextService();
