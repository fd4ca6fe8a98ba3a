import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';

export interface StartupTraceEntry {
  stage: string;
  level: 'info' | 'error';
  /** Milliseconds since 1970. */
  ts: number;
  details?: PlainRecord;
  errorName?: string;
  errorMessage?: string;
  errorStack?: string;
}

export interface StoredRun {
  runId: string;
  isReady: boolean;
  entries: StartupTraceEntry[];
}

/** What one line of the trail holds. The phone forgets the first lines of a long run, so that each tells of its run. */
export interface TrailLine {
  runId: string;
  isReady: boolean;
  entry?: StartupTraceEntry;
  /** From before the logger was there, which repeats it as an entry of its own. */
  early?: StartupTraceEntry;
}

export const BACKGROUND_WORK_STAGE = 'background_work_started';
const FIRST_RENDER_STAGE = 'root_layout_render';

function parseLine(text: string): PlainRecord {
  const line: unknown = attempt(() => JSON.parse(text));
  return isRecord(line) ? line : {};
}

function isEntry(value: unknown): value is StartupTraceEntry {
  return isRecord(value) && typeof value.stage === 'string';
}

function isRepeated({ details }: StartupTraceEntry): boolean {
  return isRecord(details) && details.bootstrapPhase === 'stage0';
}

/** Lines that cannot be read are passed over. */
export function readStoredRun(texts: string[]): StoredRun {
  const lines = texts.map(parseLine);
  const logged = lines.map((line) => line.entry).filter(isEntry);
  const early = lines.map((line) => line.early).filter(isEntry);
  return {
    runId: lines.map((line) => line.runId).find((id) => typeof id === 'string') ?? '',
    isReady: lines.some((line) => line.isReady === true),
    entries: [...logged, ...early.slice(logged.filter(isRepeated).length)],
  };
}

/**
 * Whether a run ended before the application could be used. The phone also starts the application for background work
 * alone; such a run never gets ready, and nothing is wrong with it.
 */
export function endedDuringStartup({ isReady, entries }: StoredRun): boolean {
  const hasStage = (stage: string) => entries.some((entry) => entry.stage === stage);
  const onlyWorkedInBackground =
    hasStage(BACKGROUND_WORK_STAGE) &&
    !hasStage(FIRST_RENDER_STAGE) &&
    entries.every((entry) => entry.level !== 'error');
  return !isReady && !onlyWorkedInBackground;
}
