import { files } from '#platform/files';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord } from '@/utils/plainData';
import { BufferedLog } from './bufferedLog';
import { DIAGNOSTICS_DIRECTORY, ensureDiagnosticsDirectory, LOG_BOUNDS, readNewestChunkLines } from './files';
import type { QaRunManifest } from './qaRunManifest';
import type { QA_EVENT_LOG_SCHEMA_VERSION } from './schemas';

/** One line of a run's event log. */
export interface QaRunEvent {
  runId: string;
  schemaVersion: typeof QA_EVENT_LOG_SCHEMA_VERSION;
  ts: number;
  source: string;
  event: string;
  route: string | null;
  url: string | null;
  details: Record<string, unknown> | null;
  error: string | null;
}

export type QaArtifactName = 'truth-snapshot.json' | 'bundle.json';

const RUNS_DIRECTORY = `${DIAGNOSTICS_DIRECTORY}qa-runs/`;
const MANIFEST = 'manifest.json';
const EVENT_LOG = 'event-log.jsonl';
const STAGED_SUFFIX = '.part';
const KEPT_RUNS = 24;
const FLUSH_DELAY_MS = 1000;

/** A run's id comes out of a link. As a file name it can neither leave its folder nor name another. */
export function runFileName(runId: string): string {
  const name = encodeURIComponent(runId);
  return /^\.{1,2}$/.test(name) ? name.replaceAll('.', '%2E') : name;
}

/** The file port decodes an address once, so the name goes into it encoded. */
const addressOf = (directory: string, name: string) => directory + encodeURIComponent(name);

const runsDirectory = () => {
  const documents = files.documentsDirectory();
  return documents && documents + RUNS_DIRECTORY;
};

function parseManifest(text: string): QaRunManifest | null {
  const manifest: unknown = attempt(() => JSON.parse(text));
  return isRecord(manifest) ? (manifest as unknown as QaRunManifest) : null;
}

/** Keeps what each QA run leaves behind, a directory a run. Where the phone has no documents, every path is null. */
export class QaRunStore {
  private readonly logs = new Map<string, BufferedLog<QaRunEvent>>();

  /** Rejects when it cannot be written. */
  async writeManifest(manifest: QaRunManifest): Promise<string | null> {
    const uri = await this.writeJson(manifest.runId, MANIFEST, manifest);
    await this.pruneRunDirectories().catch(() => undefined);
    return uri;
  }

  /** Null when there is none, or none that can be read. */
  async readManifest(runId: string): Promise<QaRunManifest | null> {
    const uri = this.fileOf(runId, MANIFEST);
    return uri ? files.readText(uri).then(parseManifest, () => null) : null;
  }

  /** Touches no file: the events are written once it has been quiet for a second. */
  appendEvent(event: QaRunEvent): void {
    const { runId } = event;
    let log = this.logs.get(runId);
    if (!log) {
      const directory = () => this.fileOf(runId, 'event-chunks/');
      log = new BufferedLog({ directory, prefix: 'qa_events', delayMs: FLUSH_DELAY_MS });
      this.logs.set(runId, log);
    }
    log.add(event);
  }

  /** Where the log will stand; null when the events could not be written. */
  async flushEvents(runId: string): Promise<string | null> {
    const isKept = (await this.logs.get(runId)?.flush()) ?? true;
    return isKept ? this.fileOf(runId, EVENT_LOG) : null;
  }

  /** Brings the newest events together in one file. Rejects when it cannot be written. */
  async materializeEventLog(runId: string): Promise<string | null> {
    const chunks = this.fileOf(runId, 'event-chunks/');
    if (!chunks) return null;
    await this.flushEvents(runId);
    const lines = await readNewestChunkLines(chunks, LOG_BOUNDS.maxLines);
    return this.write(runId, EVENT_LOG, lines.map((line) => `${line}\n`).join(''));
  }

  stageTruthSnapshot(snapshot: { runId: string }): Promise<string | null> {
    return this.writeJson(snapshot.runId, `truth-snapshot.json${STAGED_SUFFIX}`, snapshot);
  }

  stageBundle(bundle: { runId: string }): Promise<string | null> {
    return this.writeJson(bundle.runId, `bundle.json${STAGED_SUFFIX}`, bundle);
  }

  /** Puts a staged file in its place; null when there is none, or when that fails and it stays staged. */
  async finalizeStagedArtifact(runId: string, name: QaArtifactName): Promise<string | null> {
    const staged = this.fileOf(runId, name + STAGED_SUFFIX);
    if (!staged) return null;
    try {
      if (!(await files.exists(staged))) return null;
      const uri = await this.write(runId, name, await files.readText(staged));
      await files.remove(staged).catch(() => undefined);
      return uri;
    } catch {
      return null;
    }
  }

  cleanupStagedArtifacts(runId: string, names: readonly QaArtifactName[]): Promise<void> {
    return this.remove(
      runId,
      names.map((name) => name + STAGED_SUFFIX),
    );
  }

  cleanupArtifacts(runId: string, names: readonly QaArtifactName[]): Promise<void> {
    return this.remove(runId, names);
  }

  private fileOf(runId: string, name: string): string | null {
    const directory = runsDirectory();
    return directory && `${addressOf(directory, runFileName(runId))}/${name}`;
  }

  private async write(runId: string, name: string, text: string): Promise<string | null> {
    const uri = this.fileOf(runId, name);
    if (!uri) return null;
    await ensureDiagnosticsDirectory(this.fileOf(runId, '')!);
    await files.writeText(uri, text);
    return uri;
  }

  private writeJson(runId: string, name: string, content: object): Promise<string | null> {
    return this.write(runId, name, JSON.stringify(content, null, 2));
  }

  private async remove(runId: string, names: readonly string[]): Promise<void> {
    const uris = names.flatMap((name) => this.fileOf(runId, name) ?? []);
    await Promise.all(uris.map((uri) => files.remove(uri).catch(() => undefined)));
  }

  /** Keeps the runs that began last. A manifest that cannot be read ends it: its run may be the newest. */
  private async pruneRunDirectories(): Promise<void> {
    const directory = runsDirectory();
    if (!directory) return;
    const names = await files.list(directory);
    if (names.length <= KEPT_RUNS) return;
    const startOf = async (uri: string) => {
      const manifest = `${uri}/${MANIFEST}`;
      const text = (await files.exists(manifest)) ? await files.readText(manifest) : '';
      return { uri, startedAt: finiteOrNull(parseManifest(text)?.startedAt) ?? 0 };
    };
    const runs = await Promise.all(names.map((name) => startOf(addressOf(directory, name))));
    runs.sort((one, other) => other.startedAt - one.startedAt);
    await Promise.all(runs.slice(KEPT_RUNS).map(({ uri }) => files.remove(uri).catch(() => undefined)));
  }
}

export const qaRunStore = new QaRunStore();
