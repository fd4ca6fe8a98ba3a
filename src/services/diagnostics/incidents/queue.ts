/*
 * Merges repeated findings of one condition into a single incident and tracks which incidents
 * still have to be sent. A capture or a resolution puts an incident among the unsynced. The caller
 * takes a batch from there, sends it and reports back with the exact text it sent; only an
 * incident that still has that text leaves the set. Folding limits what waits to be sent, pruning
 * limits what is settled or has no owner. The map holds the incidents and the set only their keys,
 * so removals go through both.
 */
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { isSameOwner } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { dropUndefined, isRecord } from '@/utils/plainData';
import { timedId } from '../ids';
import { DIAGNOSTICS_INCIDENT_SCHEMA_VERSION } from '../schemas';
import {
  buildLocalIncidentKey,
  type DiagnosticsIncident,
  type IncidentCapture,
  type IncidentOwner,
  normalizeDiagnosticsIncidentOwner,
} from './incident';

/**
 * A threshold for folding and no hard cap: open, high-severity and protected incidents are not
 * folded, so more than 150 can wait.
 */
const MAX_UNSYNCED = 150;
const KEPT_SETTLED = 50;
const KEPT_UNOWNED = 50;
/**
 * Thirty days: 30 × 86,400,000 ms.
 */
const SETTLED_FOR_MS = 2_592_000_000;
const KEPT_DIGESTS = 5;
const KEPT_REASONS = 20;

/**
 * Resolved incidents of these classes are never folded, which would cost them their own id and
 * entity.
 */
const PROTECTED_CLASSES = [
  'db_locked',
  'db_constraint_violation',
  'lifecycle_recovery_failed',
  'missed_checkin',
  'missed_checkout',
  'split_brain_authority',
  'tracking_engine_blocked',
];

export interface IncidentResolution {
  captureOwner: IncidentOwner | null;
  className: string;
  /**
   * Left undefined, this matches every entity type, and `entityId` likewise every id.
   */
  entityType?: string;
  entityId?: string;
  reasonCode: string;
}

/** When something was found, and the id of the incident that begins with it. */
interface Moment {
  now: number;
  incidentId: string;
}

export const newIncidentId = (now: number) => timedId('diag_inc', now);

/**
 * A JSON array keeps the parts apart, so a separator inside an id cannot give two different owners
 * the same key.
 */
const ownedKey = ({ companyId, workerId }: IncidentOwner, localKey: string) =>
  JSON.stringify(['owner_v1', companyId, workerId, localKey]);

/**
 * An open incident is not settled even after it was sent, so the age and number limits for settled
 * ones pass it by.
 */
const isSettled = ({ unsynced, status }: DiagnosticsIncident) => !unsynced && status !== 'open';

/** The incidents of this phone and which of them the office has yet to hear of. Knows nothing of storage. */
export class IncidentQueue {
  private readonly incidents: Map<string, DiagnosticsIncident>;
  /** In the order in which they last became unsynced. */
  private unsynced: Set<string>;

  /** A text that does not parse is of no use to anybody, and begins an empty queue. */
  constructor(stored: string | null) {
    const value: unknown = attempt(() => JSON.parse(stored ?? '{}'));
    const { incidentsByKey, unsyncedKeys } = isRecord(value) ? value : {};
    const entries = Object.entries(isRecord(incidentsByKey) ? incidentsByKey : {}).filter(([, one]) => isRecord(one));
    this.incidents = new Map(entries as [string, DiagnosticsIncident][]);
    // A key without an incident may come in here; `unsyncedOf` skips it and `prune` drops it.
    this.unsynced = new Set(Array.isArray(unsyncedKeys) ? unsyncedKeys : []);
  }

  /** The clean-up of the phone's storage reads this form. */
  toJSON() {
    return { incidentsByKey: Object.fromEntries(this.incidents), unsyncedKeys: [...this.unsynced] };
  }

  /**
   * The same owner and local key lead to the previous incident, whose id, first time and history
   * carry on. Without an owner the new id is part of the key, so such captures do not merge with
   * one another.
   */
  capture(input: IncidentCapture, { now, incidentId }: Moment): DiagnosticsIncident {
    const owner = normalizeDiagnosticsIncidentOwner(input.captureOwner);
    const localKey = buildLocalIncidentKey(input);
    const key = owner ? ownedKey(owner, localKey) : JSON.stringify(['unowned_v1', incidentId, localKey]);
    const previous = this.incidents.get(key);
    const { reasonCode, sessionId, event = 'capture' } = input;
    const digest = input.snapshotDigest ?? previous?.latestSnapshotDigest ?? null;
    // The status falls back to the previous one: a resolved incident that is found again stays
    // resolved unless the capture itself says `open`.
    const incident: DiagnosticsIncident = dropUndefined({
      incidentId: previous?.incidentId ?? incidentId,
      captureOwner: owner ?? undefined,
      schemaVersion: DIAGNOSTICS_INCIDENT_SCHEMA_VERSION,
      incidentKey: localKey,
      localIncidentKey: localKey,
      class: input.class,
      status: input.status ?? previous?.status ?? 'open',
      severity: input.severity,
      firstSeenAt: previous?.firstSeenAt ?? now,
      lastSeenAt: now,
      occurrences: (previous?.occurrences ?? 0) + 1,
      latestReasonCode: reasonCode,
      latestSnapshotDigest: digest,
      latestSessionId: sessionId,
      deviceBuild: getAppBuildInfo().nativeBuildVersion,
      entityType: input.entityType,
      entityId: input.entityId,
      reasonCode,
      projectId: input.projectId ?? previous?.projectId ?? null,
      operationId: input.operationId ?? previous?.operationId ?? null,
      syncedAt: null,
      unsynced: true,
      occurrenceDigests: [...(previous?.occurrenceDigests ?? []), ...(digest ? [digest] : [])].slice(-KEPT_DIGESTS),
      reasonEvents: [...(previous?.reasonEvents ?? []), { ts: now, reasonCode, sessionId, event }].slice(-KEPT_REASONS),
    });
    // Goes in before the folding so that it counts towards the limit. It may be folded at once
    // itself; the caller still gets it as captured.
    this.putUnsynced(key, incident);
    this.foldMinorOnes(now);
    if (!owner) this.pruneUnowned();
    return incident;
  }

  resolveMatching(
    { captureOwner, className, entityType, entityId, reasonCode }: IncidentResolution,
    now: number,
  ): void {
    for (const [key, incident] of this.incidents) {
      const isMeant =
        incident.status === 'open' &&
        incident.class === className &&
        isSameOwner(incident.captureOwner, captureOwner) &&
        (entityType === undefined || incident.entityType === entityType) &&
        (entityId === undefined || incident.entityId === entityId);
      if (!isMeant) continue;
      const resolved = { status: 'resolved', latestReasonCode: reasonCode, lastSeenAt: now, unsynced: true } as const;
      // Setting a key that the map already has adds no entry, so changing it inside this loop does
      // not prolong the loop.
      this.putUnsynced(key, { ...incident, ...resolved });
    }
  }

  /** Oldest first. An incident without an owner is nobody's to send. */
  unsyncedOf(owner: IncidentOwner, limit: number): DiagnosticsIncident[] {
    // The sort is stable, so incidents with the same `lastSeenAt` keep the order of the set.
    return [...this.unsynced]
      .flatMap((key) => this.incidents.get(key) ?? [])
      .filter(({ captureOwner }) => isSameOwner(captureOwner, owner))
      .sort((one, other) => one.lastSeenAt - other.lastSeenAt)
      .slice(0, limit);
  }

  /** One that has changed since it was sent stays unsynced. */
  markSynced(owner: IncidentOwner, localKeys: readonly string[], sent: Record<string, string>, now: number): void {
    for (const localKey of localKeys) {
      const key = ownedKey(owner, localKey);
      const incident = this.incidents.get(key);
      // If an incident is captured again while it is being sent, `occurrences` goes from 1 to 2,
      // the texts differ and it stays unsynced. A key that `sent` lacks is skipped too.
      if (!incident || JSON.stringify(incident) !== sent[localKey]) continue;
      this.incidents.set(key, { ...incident, syncedAt: now, unsynced: false });
      this.unsynced.delete(key);
    }
    // Marking is what makes closed incidents settled, so the limits for settled ones can first be
    // exceeded here.
    this.prune(now);
  }

  prune(now: number): void {
    const settled = this.newestFirst(isSettled);
    // The limit is inclusive: an incident last seen exactly thirty days ago goes, one a
    // millisecond younger stays.
    const old = settled.filter(([, { lastSeenAt }]) => lastSeenAt <= now - SETTLED_FOR_MS);
    // An incident may be in both lists; removing it twice does no harm.
    this.remove([...old, ...settled.slice(KEPT_SETTLED)]);
    this.pruneUnowned();
    this.unsynced = new Set([...this.unsynced].filter((key) => this.incidents.has(key)));
  }

  /** Nobody hears of them, and they must not take the place of those that wait for the office. */
  private pruneUnowned(): void {
    this.remove(this.newestFirst(({ captureOwner }) => !captureOwner).slice(KEPT_UNOWNED));
  }

  private newestFirst(isMeant: (incident: DiagnosticsIncident) => boolean): [string, DiagnosticsIncident][] {
    return [...this.incidents]
      .filter(([, incident]) => isMeant(incident))
      .sort(([, one], [, other]) => other.lastSeenAt - one.lastSeenAt);
  }

  private remove(entries: readonly [string, DiagnosticsIncident][]): void {
    for (const [key] of entries) {
      this.incidents.delete(key);
      this.unsynced.delete(key);
    }
  }

  private putUnsynced(key: string, incident: DiagnosticsIncident): void {
    this.incidents.set(key, incident);
    // Adding a key that is already waiting leaves it in its place, so an incident that recurs
    // before it is sent does not move behind newer ones.
    this.unsynced.add(key);
  }

  /** When too many wait for the office, the oldest minor ones that are over become one for each class. */
  private foldMinorOnes(now: number): void {
    // Walks over a copy because folding changes the set. An overflow entry added on the way is
    // therefore not visited in the same pass.
    for (const key of [...this.unsynced]) {
      if (this.unsynced.size <= MAX_UNSYNCED) return;
      const incident = this.incidents.get(key);
      const isMinor =
        incident?.status === 'resolved' && incident.severity !== 'high' && !PROTECTED_CLASSES.includes(incident.class);
      if (!isMinor || !incident.captureOwner) continue;
      // With 151 waiting, the first fold adds an overflow entry and removes one incident, which
      // leaves 151. The second of that class and owner only removes one, which makes 150 and ends
      // the loop.
      this.foldIntoOverflow(incident, incident.captureOwner, now);
      this.remove([[key, incident]]);
    }
  }

  private foldIntoOverflow(folded: DiagnosticsIncident, owner: IncidentOwner, now: number): void {
    const localKey = `overflow::${folded.class}`;
    const key = ownedKey(owner, localKey);
    // The first folded incident lends the fields not listed here, such as its severity. The count
    // starts at 0 because its occurrences are added below: two incidents of 2 each give 0 + 2 + 2
    // = 4. An overflow entry that exists already is reused with its id.
    const overflow: DiagnosticsIncident = this.incidents.get(key) ?? {
      ...folded,
      incidentId: newIncidentId(now),
      incidentKey: localKey,
      localIncidentKey: localKey,
      class: `overflow_${folded.class}`,
      status: 'open',
      firstSeenAt: now,
      occurrences: 0,
      entityId: 'overflow',
      operationId: null,
      occurrenceDigests: [],
      reasonEvents: [],
    };
    this.putUnsynced(key, {
      ...overflow,
      occurrences: overflow.occurrences + folded.occurrences,
      lastSeenAt: folded.lastSeenAt,
      latestReasonCode: folded.latestReasonCode,
      latestSnapshotDigest: folded.latestSnapshotDigest,
      latestSessionId: folded.latestSessionId,
      occurrenceDigests: [...overflow.occurrenceDigests, ...folded.occurrenceDigests].slice(-KEPT_DIGESTS),
      reasonEvents: [...overflow.reasonEvents, ...folded.reasonEvents].slice(-KEPT_REASONS),
      syncedAt: null,
      unsynced: true,
    });
  }
}
