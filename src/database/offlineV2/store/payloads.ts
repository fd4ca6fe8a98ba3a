/*
 * Reads and rewrites the JSON payloads of outbox operations without touching the database. The
 * parser feeds both the reading of an operation's owner and the patching of its project, and
 * neither throws on text that is not JSON. A work-site key is a project id followed by a fixed
 * suffix; the patch splits it, and the retry rule looks for the same suffix in error texts.
 */
import { isFilled, isRecord } from '@/utils/plainData';
import { isSupportOnlyDeadLetter } from '../reviewRules';
import { WORKSITE_SUFFIX } from '../schema/largeLedger';
import { toSessionGeneration, trimmedText } from './values';

export interface WorksiteRuntimeProjectIdentity {
  raw: string;
  projectId: string;
}

export interface WorksitePayloadPatch {
  payloadJson: string;
  rawProjectId: string | null;
  projectId: string | null;
  changed: boolean;
}

/** The payload's members; null for a text that holds no JSON object. */
export function parsePayloadObject(payloadJson: string | null | undefined): Record<string, unknown> | null {
  // An absent or empty payload counts as an empty object, not as a broken one, so a patch can
  // still write project members into it.
  if (!payloadJson) return {};
  try {
    const payload: unknown = JSON.parse(payloadJson);
    return isRecord(payload) ? payload : null;
  } catch {
    return null;
  }
}

/** Whose operation a payload says it is. */
export function extractOutboxScopeFromPayload(payloadJson: string | null | undefined): {
  companyId: string | null;
  sessionGeneration: number | null;
} {
  // A broken payload reads like an empty one: both values then come out as missing.
  const payload = parsePayloadObject(payloadJson) ?? {};
  return {
    companyId: trimmedText(payload.company_id ?? payload.companyId) || null,
    sessionGeneration: toSessionGeneration(payload.session_generation ?? payload.sessionGeneration),
  };
}

export function normalizeWorksiteRuntimeProjectId(value: unknown): WorksiteRuntimeProjectIdentity | null {
  const raw = trimmedText(value);
  if (!raw.endsWith(WORKSITE_SUFFIX)) return null;
  // A text that is nothing but the suffix leaves no project and yields null.
  const projectId = raw.slice(0, -WORKSITE_SUFFIX.length).trim();
  return projectId ? { raw, projectId } : null;
}

/** Puts the project where a work-site key stands, and keeps that key under its own name. */
export function patchWorksiteRuntimeProjectPayload(
  payloadJson: string,
  rawProjectId: string | null | undefined,
): WorksitePayloadPatch {
  const payload = parsePayloadObject(payloadJson);
  // The first candidate that is a work-site key decides, so the payload goes before the caller's
  // value. Where the payload cannot be parsed, that value can still supply the project, but the
  // text stays as it is.
  const candidates = payload ? [payload.project_id, payload.projectId, rawProjectId] : [rawProjectId];
  const identity = candidates.map(normalizeWorksiteRuntimeProjectId).find(Boolean) ?? null;
  const unchanged = {
    payloadJson,
    rawProjectId: identity?.raw ?? null,
    projectId: identity?.projectId ?? null,
    changed: false,
  };
  if (!payload || !identity) return unchanged;

  const patch: Record<string, string> = {};
  // Fills a missing member and replaces a suffixed one; an ordinary project id stays. With 'a'
  // plus the suffix in project_id and 'b' in projectId, project_id becomes 'a', 'b' remains, and
  // targetProjectId becomes 'a' if it was blank.
  for (const key of ['project_id', 'projectId']) {
    const current = payload[key] ?? null;
    const replaceable = current === null || trimmedText(current).endsWith(WORKSITE_SUFFIX);
    if (replaceable && current !== identity.projectId) patch[key] = identity.projectId;
  }
  if (!isFilled(payload.runtimeCandidateKey)) patch.runtimeCandidateKey = identity.raw;
  if (!isFilled(payload.targetProjectId)) patch.targetProjectId = identity.projectId;
  if (Object.keys(patch).length === 0) return unchanged;
  return { ...unchanged, payloadJson: JSON.stringify({ ...payload, ...patch }), changed: true };
}

/** Whether a dead letter failed only because a work-site key stood where the project belongs. */
export function isWorksiteIdentityDeadLetterRetryCandidate(
  errorCode: string | null | undefined,
  errorMessage: string | null | undefined,
): boolean {
  if (isSupportOnlyDeadLetter(errorCode, errorMessage, true)) return false;
  // Code and message are searched as one text, so the suffix may stand in one and the cause in the
  // other. A cause without the suffix is not enough.
  const text = `${errorCode ?? ''} ${errorMessage ?? ''}`.toLowerCase();
  const causes = ['project', 'convex', 'invalid', 'not found', 'could not find'];
  return text.includes(WORKSITE_SUFFIX) && causes.some((cause) => text.includes(cause));
}
