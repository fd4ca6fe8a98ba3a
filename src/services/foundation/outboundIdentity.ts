import { firstText, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

/** The parts that a place can play around a work site, as the native core appends them to the project id. */
const SITE_ROLES = ['worksite', 'boundary_start', 'boundary_end', 'parking_anchor'];

const LOCAL_TIME_ENTRY_PREFIXES = [
  'local_',
  'local-',
  'entry_',
  'entry-',
  'v2-entry_',
  'v2_entry_',
  'auto-',
  'manual-',
  'server-',
  'server_',
];

/** What stands in the place of a server id that is not known yet. */
const TIME_ENTRY_PLACEHOLDERS = ['duplicate', 'skipped', 'unknown', 'needs_review', 'pending_reconciliation'];

export interface OutboundProjectInput {
  projectId?: unknown;
  targetProjectId?: unknown;
  runtimeCandidateKey?: unknown;
  siteId?: unknown;
  payload?: unknown;
}

export interface OutboundProjectResolution {
  projectId: string;
  source: 'targetProjectId' | 'projectId' | 'legacyWorksiteRuntimeKey';
  rawProjectId: string | null;
  rawRuntimeCandidateKey: string | null;
}

export interface OutboundTelemetryIdentity {
  projectId: string | null;
  timeEntryId: string | null;
  localTimeEntryId: string | null;
}

interface RuntimeSiteKey {
  projectId: string;
  role: string;
}

function parseRuntimeSiteKey(text: string | null): RuntimeSiteKey | null {
  const colon = text?.lastIndexOf(':') ?? -1;
  if (!text || colon < 1) return null;
  const role = text.slice(colon + 1);
  return SITE_ROLES.includes(role) ? { projectId: text.slice(0, colon), role } : null;
}

export function isRuntimeSiteKey(value: unknown): boolean {
  return parseRuntimeSiteKey(trimmedOrNull(value)) !== null;
}

export function isLocalTimeEntryId(value: unknown): boolean {
  const id = trimmedOrNull(value);
  return id !== null && LOCAL_TIME_ENTRY_PREFIXES.some((prefix) => id.startsWith(prefix));
}

/** The id by which the server knows the entry; null for one that only this phone knows. */
export function resolveOutboundTimeEntryId(value: unknown): string | null {
  const id = trimmedOrNull(value);
  return id === null || isLocalTimeEntryId(id) || TIME_ENTRY_PLACEHOLDERS.includes(id) ? null : id;
}

/**
 * The project as the server knows it. A place known only as a boundary or a parking spot is never taken for the
 * project itself.
 */
export function resolveOutboundProjectId(input: OutboundProjectInput): OutboundProjectResolution | null {
  const payload: PlainRecord = isRecord(input.payload) ? input.payload : {};
  const rawProjectId = firstText(input.projectId, payload.project_id, payload.projectId, input.siteId);
  const rawRuntimeCandidateKey = firstText(
    input.runtimeCandidateKey,
    payload.runtimeCandidateKey,
    payload.runtime_candidate_key,
    payload.siteId,
  );
  const target = firstText(input.targetProjectId, payload.targetProjectId, payload.target_project_id);
  const found = (projectId: string, source: OutboundProjectResolution['source']) => ({
    projectId,
    source,
    rawProjectId,
    rawRuntimeCandidateKey,
  });

  if (target && !isRuntimeSiteKey(target)) return found(target, 'targetProjectId');
  const siteKey = parseRuntimeSiteKey(rawProjectId);
  if (rawProjectId && !siteKey) return found(rawProjectId, 'projectId');
  return siteKey?.role === 'worksite' ? found(siteKey.projectId, 'legacyWorksiteRuntimeKey') : null;
}

export function resolveOutboundTelemetryIdentity(
  input: OutboundProjectInput & { timeEntryId?: unknown },
): OutboundTelemetryIdentity {
  const given = trimmedOrNull(input.timeEntryId);
  return {
    projectId: resolveOutboundProjectId(input)?.projectId ?? null,
    timeEntryId: resolveOutboundTimeEntryId(given),
    localTimeEntryId: isLocalTimeEntryId(given) ? given : null,
  };
}
