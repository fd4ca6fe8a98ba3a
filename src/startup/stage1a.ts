/*
 * Loads the crash logger, hands it what was traced in memory before it existed, and goes on to the
 * next stage. From then on a failure reaches the stored log as well as the trace.
 */
import * as bootstrapTrace from './bootstrapTrace';

export type StartupLogger = Pick<
  typeof import('@/services/foundation/startupCrashLogger'),
  'logStartupStage' | 'logStartupError' | 'installStartupCrashHandlers' | 'dumpPreviousRunIfUnclean'
>;

type Stage1b = Pick<typeof import('./stage1b'), 'runStage1bAppBootstrap'>;

export interface Stage1aOptions extends Partial<typeof bootstrapTrace> {
  startupLogger?: StartupLogger;
  loadStage1b?: () => Stage1b;
}

/**
 * The trace keeps an error only as separate texts, while the logger takes an Error. An empty
 * message falls back to the name of the stage.
 */
function rebuildError({ stage, errorName, errorMessage, errorStackTop }: bootstrapTrace.BootstrapTraceEntry): Error {
  const error = new Error(errorMessage || stage);
  error.name = errorName || 'BootstrapError';
  if (errorStackTop) error.stack = `${error.name}: ${error.message}\n${errorStackTop}`;
  return error;
}

function flushStage0Trace(entries: bootstrapTrace.BootstrapTraceEntry[], logger: StartupLogger): void {
  for (const entry of entries) {
    const details = { bootstrapPhase: 'stage0', bootstrapTs: entry.ts, ...entry.details };
    if (entry.level === 'error') logger.logStartupError(entry.stage, rebuildError(entry), details);
    else logger.logStartupStage(entry.stage, details);
  }
  logger.logStartupStage('stage0_trace_flush_done');
}

export function runStage1aBootstrap(options: Stage1aOptions = {}): void {
  // Given options win over the real trace functions, so a test can replace single ones.
  const { consumeBootstrapTrace, recordBootstrapStage, recordBootstrapError } = { ...bootstrapTrace, ...options };
  let logger = options.startupLogger;
  try {
    logger ??= require('@/services/foundation/startupCrashLogger') as StartupLogger;
    recordBootstrapStage('stage1a_logger_ready');
    flushStage0Trace(consumeBootstrapTrace(), logger);
    // The old trace is written first, then the handlers are installed, and all this happens before
    // application code is loaded.
    logger.installStartupCrashHandlers();
    logger.dumpPreviousRunIfUnclean();
    const loadStage1b = options.loadStage1b ?? (() => require('./stage1b') as Stage1b);
    loadStage1b().runStage1bAppBootstrap({ startupLogger: logger });
  } catch (error) {
    recordBootstrapError('stage1a_bootstrap_failed', error);
    // When the logger itself could not be loaded, the trace alone keeps the error.
    logger?.logStartupError('stage1a_bootstrap_failed', error, { bootstrapPhase: 'stage1a' });
    throw error;
  }
}
