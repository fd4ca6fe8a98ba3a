import { files } from '#platform/files';
import { share } from '#platform/share';
import { DIAGNOSTICS_DIRECTORY, ensureDiagnosticsDirectory } from '../files';
import { qaRunStore, runFileName } from '../qaRunStore';
import { runContextService } from '../runContext/runContextService';
import { collectActiveSessionMirrorConsistency } from '../truth/activeSessionMirror';
import { holdSignedInOwner } from '../truth/owner';
import { collectBundle, type DiagnosticBundle } from './collect';
import { buildArtifactExportFailure, sanitizeArtifactExportText } from './exportFailure';
import {
  NO_ARTIFACTS,
  type QaArtifactExportResult,
  recordArtifactExportRuntimeEvidence,
  reportFailedExport,
  updateManifestArtifactExport,
  writeWaveARunArtifacts,
} from './qaArtifacts';
import { sanitizeBundle } from './sanitise';
import { flushJournals } from './truth';

export interface DiagnosticBundleExportResult extends QaArtifactExportResult {
  savedBundlePath: string | null;
  runId: string | null;
}

export interface ExportOptions {
  skipShare?: boolean;
}

/** Android hands a text from one application to another in one piece of at most 1 MB, at two bytes a letter. */
const LONGEST_SHARED_TEXT = 300_000;

const textOf = (sanitized: DiagnosticBundle) => JSON.stringify(sanitized, null, 2);

async function saveToDisk(sanitized: DiagnosticBundle): Promise<string> {
  const documents = files.documentsDirectory();
  if (!documents) throw new Error('documentDirectory is not available');
  const { testRunId, timestamp } = sanitized.meta;
  const name = ['diag', ...(testRunId ? [runFileName(testRunId)] : []), timestamp].join('_');
  const directory = documents + DIAGNOSTICS_DIRECTORY;
  await ensureDiagnosticsDirectory(directory);
  // The file port decodes an address once.
  const uri = `${directory}${encodeURIComponent(name)}.json`;
  await files.writeText(uri, textOf(sanitized));
  return uri;
}

async function shareSanitized(sanitized: DiagnosticBundle, savedPath: string | null): Promise<void> {
  const title = `Kestrane Diagnostic ${sanitized.meta.timestampISO}`;
  const message = textOf(sanitized);
  if (message.length <= LONGEST_SHARED_TEXT) return share.shareText({ title, message });
  const uri = savedPath ?? (await saveToDisk(sanitized));
  return share.shareFile({ title, uri, mimeType: 'application/json' });
}

/** Brings together what explains a fault, and lets a person send it on. Nothing of it is ever uploaded. */
export class DiagnosticBundleService {
  readonly collectBundle = collectBundle;
  readonly collectActiveSessionMirrorConsistency = collectActiveSessionMirrorConsistency;
  readonly sanitizeBundle = (bundle: DiagnosticBundle): DiagnosticBundle => sanitizeBundle(bundle);
  readonly saveToDisk = saveToDisk;
  readonly writeWaveARunArtifacts = writeWaveARunArtifacts;
  readonly updateManifestArtifactExport = updateManifestArtifactExport;
  readonly recordArtifactExportRuntimeEvidence = recordArtifactExportRuntimeEvidence;
  readonly buildArtifactExportFailure = buildArtifactExportFailure;
  readonly sanitizeArtifactExportText = sanitizeArtifactExportText;

  /** Rejects when the share sheet cannot open. */
  async shareBundle(bundle: DiagnosticBundle): Promise<void> {
    await shareSanitized(this.sanitizeBundle(bundle), null);
  }

  /**
   * Saves the bundle and offers it to other applications; within a QA run its files are written too. Rejects when it
   * cannot be shared, when another worker signs in meanwhile, and outside a run also when it cannot be made or saved.
   */
  async exportBundleWithResult(
    testRunId?: string | null,
    { skipShare = false }: ExportOptions = {},
  ): Promise<DiagnosticBundleExportResult> {
    const assertSameOwner = holdSignedInOwner();
    const active = testRunId ? null : await runContextService.getActiveContext().catch(() => null);
    const runId = testRunId || active?.runId || null;
    await flushJournals('export_bundle');

    let bundle: DiagnosticBundle;
    try {
      bundle = await this.collectBundle(testRunId);
    } catch (error) {
      if (!runId) throw error;
      const failure = buildArtifactExportFailure('collect_bundle', error);
      const result = await reportFailedExport(runId, failure, { routeId: null, manifestPath: null });
      return { savedBundlePath: null, runId, ...result };
    }

    const sanitized = this.sanitizeBundle(bundle);
    const hasManifest = runId !== null && (await qaRunStore.readManifest(runId)) !== null;
    const artifacts = hasManifest ? await this.writeWaveARunArtifacts(runId, sanitized) : NO_ARTIFACTS;
    if (artifacts.artifactExportStatus === 'failed') return { savedBundlePath: null, runId, ...artifacts };

    assertSameOwner();
    const isSaved = !skipShare || artifacts.artifactExportStatus === 'skipped';
    const savedBundlePath = isSaved ? await this.save(sanitized, runId) : null;
    assertSameOwner();
    if (!skipShare) await shareSanitized(sanitized, savedBundlePath);
    return { savedBundlePath, runId, ...artifacts };
  }

  /** Answers where the bundle stands. */
  async exportBundle(testRunId?: string | null, options?: ExportOptions): Promise<string> {
    const { savedBundlePath, bundleArtifactPath, errorMessage } = await this.exportBundleWithResult(testRunId, options);
    const path = savedBundlePath ?? bundleArtifactPath;
    if (!path) throw new Error(errorMessage ?? 'diagnostic_bundle_export_failed');
    return path;
  }

  /** A run has its own files, and so does not fail with this one. */
  private async save(sanitized: DiagnosticBundle, runId: string | null): Promise<string | null> {
    try {
      return await this.saveToDisk(sanitized);
    } catch (error) {
      if (!runId) throw error;
      const failure = buildArtifactExportFailure('save_bundle', error);
      await recordArtifactExportRuntimeEvidence({ runId, status: 'failed', stage: 'save_bundle_optional', ...failure });
      return null;
    }
  }
}

export const diagnosticBundleService = new DiagnosticBundleService();
export default diagnosticBundleService;
