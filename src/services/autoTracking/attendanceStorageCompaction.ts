/*
 * Removes keys of outdated worker sessions from the key-value storage and shortens a few values
 * that grow without end. A run first groups the session keys by owner and deletes all but the
 * newest generations, then trims the known lists and the incident queue in place. Calls share one
 * run through singleFlight, and a new run waits until five minutes after the last one ended. A
 * failure in one step is swallowed so that the next steps still happen.
 */
import { keyValue } from '#platform/keyValue';
import { singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

/** A value that each session of a worker keeps for itself. */
interface ScopedPontajKey {
  key: string;
  baseKey: string;
  companyId: string;
  workerId: string;
  generation: string;
  /** -1 for a generation that is no number: one from before any was known. */
  generationRank: number;
}

const MIN_INTERVAL_MS = 300_000;
const GENERATIONS_KEPT = 2;

const SCOPED_BASE_KEYS = [
  '@pontaj_config',
  '@pontaj_current_session',
  '@pontaj_pending_suggestion',
  '@geofence_consecutive_outside',
];

const KEPT_ELEMENTS = {
  '@critical_operation_telemetry_events': 750,
  '@transition_evidence_v1': 500,
  '@auth_transition_timeline_v1': 500,
};

const INCIDENT_QUEUE_KEY = '@diagnostics_incident_queue_v1';
const KEPT_UNSYNCED_INCIDENTS = 150;
const KEPT_OTHER_INCIDENTS = 50;

/**
 * Minus infinity makes the time since the last run infinite, so the first call after the start is
 * not held back.
 */
let lastRunEndedAt = Number.NEGATIVE_INFINITY;

/** Frees the phone of what earlier sessions and long lists leave behind. Never rejects. */
export const compactAttendanceAsyncStorage: (reason?: string) => Promise<void> = singleFlight(async () => {
  if (phoneTime.monotonic() - lastRunEndedAt < MIN_INTERVAL_MS) return;
  // A failed removal is ignored here, as trimming the large values does not depend on it.
  await pruneStalePontajKeys().catch(() => undefined);
  await trimKnownLargeValues();
  lastRunEndedAt = phoneTime.monotonic();
});

function parseScopedPontajKey(key: string): ScopedPontajKey | null {
  const baseKey = SCOPED_BASE_KEYS.find((base) => key.startsWith(`${base}:`));
  if (!baseKey) return null;
  const [companyId = '', workerId = '', ...rest] = key.slice(baseKey.length + 1).split(':');
  const scope = { companyId: companyId.trim(), workerId: workerId.trim(), generation: rest.join(':').trim() };
  if (!scope.companyId || !scope.workerId || !scope.generation) return null;
  // The ?? lets a generation of 0 keep its rank, which || would turn into -1.
  return { key, baseKey, ...scope, generationRank: finiteOrNull(Number(scope.generation)) ?? -1 };
}

/**
 * Higher numbers come first, so 10 precedes 9; as text it would be the other way round. Equal
 * ranks, such as two generations that are no numbers, are ordered by their text, descending.
 */
function newestFirst(one: ScopedPontajKey, other: ScopedPontajKey): number {
  return other.generationRank - one.generationRank || other.generation.localeCompare(one.generation);
}

/**
 * Returns the keys to delete and touches no storage itself. With generations 3, 1 and 2 of one
 * owner, the order becomes 3, 2, 1 and only 1 is returned.
 */
export function selectStalePontajStorageKeys(keys: readonly string[], generationsToKeep = GENERATIONS_KEPT): string[] {
  const groups = new Map<string, ScopedPontajKey[]>();
  for (const scoped of keys.map(parseScopedPontajKey)) {
    if (!scoped) continue;
    // The base key is part of the owner, so an old configuration and an old session are counted
    // apart. Encoding the parts as JSON keeps their borders clear.
    const owner = JSON.stringify([scoped.baseKey, scoped.companyId, scoped.workerId]);
    groups.set(owner, [...(groups.get(owner) ?? []), scoped]);
  }
  // Even a request to keep none leaves the newest generation in place.
  const kept = Math.max(1, generationsToKeep);
  return [...groups.values()].flatMap((group) =>
    group
      .sort(newestFirst)
      .slice(kept)
      .map(({ key }) => key),
  );
}

async function pruneStalePontajKeys(): Promise<void> {
  const stale = selectStalePontajStorageKeys(await keyValue.getAllKeys());
  if (stale.length > 0) await keyValue.multiRemove(stale);
}

async function trimKnownLargeValues(): Promise<void> {
  // An absent or empty value is passed through without a change. Each value has its own catch, so
  // one that cannot be updated does not stop the others.
  const trim = (key: string, change: (text: string) => string) =>
    keyValue.update(key, (text) => text && change(text)).catch(() => undefined);
  for (const [key, kept] of Object.entries(KEPT_ELEMENTS)) await trim(key, (text) => trimJsonArrayValue(text, kept));
  await trim(INCIDENT_QUEUE_KEY, trimIncidentQueueValue);
}

/** Answers the same text where there is nothing to trim. */
function trimJsonArrayValue(text: string, kept: number): string {
  const list: unknown = attempt(() => JSON.parse(text));
  // Keeps the end of the list: 751 elements with a limit of 750 lose the first.
  return Array.isArray(list) && list.length > kept ? JSON.stringify(list.slice(-kept)) : text;
}

/** Incidents that the server has not heard of are kept before others. */
function trimIncidentQueueValue(text: string): string {
  const queue: unknown = attempt(() => JSON.parse(text));
  if (!isRecord(queue) || !isRecord(queue.incidentsByKey)) return text;
  const incidents = queue.incidentsByKey;
  const unsynced = Array.isArray(queue.unsyncedKeys) ? queue.unsyncedKeys : [];
  const limit = KEPT_UNSYNCED_INCIDENTS + KEPT_OTHER_INCIDENTS;
  // Either excess is enough to trim: more than 150 unsynced keys, or more than 200 incidents in
  // total.
  if (unsynced.length <= KEPT_UNSYNCED_INCIDENTS && Object.keys(incidents).length <= limit) return text;

  const field = (key: string, name: string) => (isRecord(incidents[key]) ? incidents[key][name] : undefined);
  // Sorts by when an incident was last seen; one without a usable time counts as 0 and is among
  // the first to go. The sort changes its argument, which is harmless as both callers pass a fresh
  // array from filter.
  const newest = (keys: string[], kept: number) => {
    const seenAt = (key: string) => finiteOrNull(field(key, 'lastSeenAt')) ?? 0;
    return keys.sort((one, other) => seenAt(other) - seenAt(one)).slice(0, kept);
  };
  // Keys that point to no stored incident are dropped before counting, so they take no place from
  // real ones.
  const unsyncedKeys = newest(
    unsynced.filter((key) => typeof key === 'string' && Object.hasOwn(incidents, key)),
    KEPT_UNSYNCED_INCIDENTS,
  );
  const others = newest(
    Object.keys(incidents).filter((key) => field(key, 'unsynced') !== true),
    KEPT_OTHER_INCIDENTS,
  );
  // A key found in both lists is written once, as an object holds one entry per key.
  const incidentsByKey = Object.fromEntries([...unsyncedKeys, ...others].map((key) => [key, incidents[key]]));
  // The spread comes first, so other fields such as the version survive and only these two are
  // replaced.
  return JSON.stringify({ ...queue, incidentsByKey, unsyncedKeys });
}
