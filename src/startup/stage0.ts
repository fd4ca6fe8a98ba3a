import { keepBootstrapTrace, recordBootstrapError, recordBootstrapStage } from './bootstrapTrace';
import { runNativeUrlPreservation } from './urlGlobals';

type Stage1a = Pick<typeof import('./stage1a'), 'runStage1aBootstrap'>;

/** A start that dies this early still leaves its trace on the phone. Without it, the trace only lives in memory. */
function keepTraceOnPhone(): void {
  try {
    const { currentRun } =
      require('@/services/foundation/startupCrashLogger/currentRun') as typeof import('@/services/foundation/startupCrashLogger/currentRun');
    keepBootstrapTrace(({ errorStackTop, ...entry }) => {
      currentRun.append({ early: { ...entry, errorStack: errorStackTop } });
    });
  } catch (error) {
    recordBootstrapError('bootstrap_trace_not_kept', error);
  }
}

/** Every stage loads the next one only when it is reached, so that a module that fails to load leaves a trace. */
export function runStage0Bootstrap(loadStage1a: () => Stage1a = () => require('./stage1a') as Stage1a): void {
  keepTraceOnPhone();
  recordBootstrapStage('index_module_loaded');
  recordBootstrapStage('stage0_bootstrap_start');
  try {
    recordBootstrapStage('startup_native_url_guard', { ...runNativeUrlPreservation() });
    recordBootstrapStage('stage0_stage1a_require_start');
    loadStage1a().runStage1aBootstrap();
    recordBootstrapStage('stage0_stage1a_require_done');
  } catch (error) {
    recordBootstrapError('stage0_bootstrap_failed', error);
    throw error;
  }
}
