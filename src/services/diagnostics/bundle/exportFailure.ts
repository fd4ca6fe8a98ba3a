/*
 * Turns whatever was thrown during an export into the same three texts: a stage, a code and a
 * message. Code that knows its stage builds the failure directly or throws an ArtifactExportError
 * that carries one; the catch of an export unpacks it with toArtifactExportFailure, which names
 * the stage write_bundle for an error that brings none.
 */
import { isRecord } from '@/utils/plainData';

const MAX_LENGTH = 240;

export interface ArtifactExportFailure {
  failedStage: string;
  errorCode: string;
  errorMessage: string;
}

/** One line of bounded length; the fallback for an empty text and for anything else. */
export function sanitizeArtifactExportText(value: unknown, fallback: string): string;
export function sanitizeArtifactExportText(value: unknown, fallback?: string | null): string | null;
export function sanitizeArtifactExportText(value: unknown, fallback: string | null = null): string | null {
  const line = typeof value === 'string' ? value.trim().replace(/\s+/g, ' ') : '';
  return line ? line.slice(0, MAX_LENGTH) : fallback;
}

export function buildArtifactExportFailure(stage: string, failure: unknown): ArtifactExportFailure {
  // Null and undefined become an empty object here. A thrown string has no message either, so its
  // text is replaced by artifact_export_failed.
  const { errorCode, code, message } = (failure ?? {}) as Record<string, unknown>;
  return {
    failedStage: stage,
    errorCode: sanitizeArtifactExportText(errorCode) ?? sanitizeArtifactExportText(code, stage),
    errorMessage: sanitizeArtifactExportText(message, 'artifact_export_failed'),
  };
}

/** Thrown within an export, it says itself what failed. */
export class ArtifactExportError extends Error {
  constructor(readonly failure: ArtifactExportFailure) {
    super(failure.errorMessage);
  }

  static at(failedStage: string, errorCode: string): ArtifactExportError {
    return new ArtifactExportError({ failedStage, errorCode, errorMessage: errorCode });
  }
}

export function toArtifactExportFailure(error: unknown): ArtifactExportFailure {
  if (error instanceof ArtifactExportError) return error.failure;
  // A record that has the three texts filled in passes as a failure without being that class.
  const { failedStage, errorCode, errorMessage } = isRecord(error) ? error : {};
  return failedStage && errorCode && errorMessage
    ? ({ failedStage, errorCode, errorMessage } as ArtifactExportFailure)
    : buildArtifactExportFailure('write_bundle', error);
}
