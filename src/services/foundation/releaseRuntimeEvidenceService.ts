import { files } from '#platform/files';
import { redactSecretsDeep } from '@/config/redaction';
import { createChain } from '@/utils/async';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';

export interface ReleaseRuntimeEvent {
  /** A snake_case name. */
  event: string;
  [field: string]: unknown;
}

const DIRECTORY = 'diagnostics/';
const FILE_NAME = 'release-runtime-events-v1.jsonl';
const MAX_LINES = 200;
const FLUSH_DELAY_MS = 1000;

/** Where tools find the file in the application's data directory on Android. */
export const RELEASE_RUNTIME_EVIDENCE_RELATIVE_PATH = `files/${DIRECTORY}${FILE_NAME}`;

async function readLines(uri: string): Promise<string[]> {
  if (!(await files.exists(uri))) return [];
  const text = await files.readText(uri);
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

/** A rolling log of notable events, kept in every build so that a phone in the field can be examined afterwards. */
export class ReleaseRuntimeEvidenceService {
  private pending: string[] = [];
  private timer: TimerHandle | null = null;
  private readonly inTurn = createChain();

  /** Resolves before anything is written; rejects only for an event that JSON cannot hold. */
  async append(event: ReleaseRuntimeEvent): Promise<void> {
    const timestamp = Number.isFinite(event.timestamp) ? event.timestamp : phoneTime.now();
    this.pending.push(JSON.stringify(redactSecretsDeep({ ...event, timestamp })));
    if (this.pending.length > MAX_LINES) this.pending.shift();
    timers.clearTimeout(this.timer);
    this.timer = timers.setTimeout(() => void this.flush('debounce'), FLUSH_DELAY_MS);
  }

  /** Resolves when everything appended so far has been written; never rejects. */
  async flush(_reason: string): Promise<void> {
    timers.clearTimeout(this.timer);
    this.timer = null;
    const lines = this.pending;
    this.pending = [];
    await this.inTurn(() => this.write(lines)).catch(() => undefined);
  }

  private async write(lines: string[]): Promise<void> {
    const documents = files.documentsDirectory();
    if (!documents || lines.length === 0) return;
    const directory = documents + DIRECTORY;
    const uri = directory + FILE_NAME;
    await files.makeDirectory(directory).catch(() => undefined);
    let earlier: string[];
    try {
      earlier = await readLines(uri);
    } catch {
      // An unreadable file may still hold its events: the new ones wait for a write that can keep both.
      this.pending = [...lines, ...this.pending].slice(-MAX_LINES);
      return;
    }
    await files.writeText(uri, `${[...earlier, ...lines].slice(-MAX_LINES).join('\n')}\n`);
  }
}

export const releaseRuntimeEvidenceService = new ReleaseRuntimeEvidenceService();
