import { startupTrail } from '#platform/startupTrail';
import { attempt } from '@/utils/attempt';
import { phoneTime } from '@/utils/time';
import { readStoredRun, type StoredRun, type TrailLine } from './storedRuns';

function readPreviousRun(): StoredRun | null {
  const lines = attempt(() => startupTrail.previousRuns().at(-1));
  return lines ? readStoredRun(lines) : null;
}

/** Numbered, because a phone with a dead clock starts every run at the same time. */
function nextRunId(previous: StoredRun | null): string {
  const previousNumber = Number.parseInt(previous?.runId.split('_')[1] ?? '', 10) || 0;
  return `run_${previousNumber + 1}_${phoneTime.now()}`;
}

/** What this process leaves on the phone at once, whenever it dies. Loading this module begins the run. */
class CurrentRun {
  readonly previous: StoredRun | null;
  readonly runId: string;
  private isReady = false;

  constructor() {
    attempt(() => startupTrail.beginRun());
    this.previous = readPreviousRun();
    this.runId = nextRunId(this.previous);
  }

  append(line: Pick<TrailLine, 'entry' | 'early'>): void {
    attempt(() => startupTrail.append(JSON.stringify({ runId: this.runId, isReady: this.isReady, ...line })));
  }

  markReady(): void {
    if (this.isReady) return;
    this.isReady = true;
    this.append({});
  }
}

export const currentRun = new CurrentRun();
