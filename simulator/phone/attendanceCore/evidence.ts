/*
 * Turns position fixes and attendance decisions into rows for three separate upload queues, and
 * keeps a short local list of diagnostics beside them. Fixes are thinned out by time before they
 * become snapshots or proofs, while a decision leaves a row each time. The times of the last
 * snapshot and the last proof lie in one journal cell that both paths read, so a decision can tell
 * whether its fix has already been kept as proof.
 */
import { randomUUID } from 'node:crypto';
import type { OpenSession } from './attendance';
import type { Owner, Site } from './configuration';
import { DECISION_EVIDENCE, DIAGNOSTICS, EvidenceQueue, LOCATION_PROOFS } from './evidenceQueue';
import { metresBetween } from './geometry';
import type { Cell, Journal } from './journal';
import type { Decision, Sighting } from './presence';
import type { TrustedTime } from './trustedTime';

const SNAPSHOT_EVERY_MS = 300_000;
const PROOF_EVERY_MS = 60_000;
const STRONG_FIX_M = 25;
const RECENT_DIAGNOSTICS = 100;

/** What the core can show for its decisions, waiting in queues for its upload. */
export class Evidence {
  readonly decisions: EvidenceQueue;
  readonly diagnostics: EvidenceQueue;
  readonly proofs: EvidenceQueue;
  private readonly lastKept: Cell<{ snapshotAt: number; proofAt: number }>;
  private readonly recent: Cell<Record<string, unknown>[]>;

  constructor(
    journal: Journal,
    private readonly time: TrustedTime,
  ) {
    this.decisions = new EvidenceQueue(DECISION_EVIDENCE, journal, time);
    this.diagnostics = new EvidenceQueue(DIAGNOSTICS, journal, time);
    this.proofs = new EvidenceQueue(LOCATION_PROOFS, journal, time);
    this.lastKept = journal.cell('lastKeptEvidence', { snapshotAt: 0, proofAt: 0 });
    this.recent = journal.cell<Record<string, unknown>[]>('recentDiagnostics', []);
  }

  /** Fixes come in faster than they prove anything new. */
  recordFix(owner: Owner, session: OpenSession | null, sighting: Sighting, candidate: Site | null): void {
    const { snapshotAt, proofAt } = this.lastKept.get();
    const { at } = sighting;
    // The difference is taken without its sign, so a time that has stepped back also leads to a
    // new snapshot, instead of silence until it has caught up. After a snapshot at 1,000,000, a
    // fix at 1,299,999 is passed over; one at 1,300,000 or at 700,000 is kept.
    if (Math.abs(at - snapshotAt) >= SNAPSHOT_EVERY_MS) {
      this.addDecisionRow(owner, session, at, sighting, candidate, {
        event_type: 'PROVIDER_LOCATION_SNAPSHOT',
        trigger_reason: session ? 'active_session_monitor' : 'field_search',
      });
      this.lastKept.change({ snapshotAt: at });
    }
    if (session && Math.abs(at - proofAt) >= PROOF_EVERY_MS) this.addProof(owner, session, sighting);
  }

  /** `session` is the one that was open before the decision. */
  recordDecision(
    owner: Owner,
    session: OpenSession | null,
    operationId: string,
    decision: Decision,
    sighting: Sighting,
  ): void {
    // A decision of another kind passes no site; the row then names the place through the session
    // that was open.
    const site = decision.kind === 'checkin' ? decision.site : null;
    // Read once: the copy of its fix is archived only when this is also the row's time of capture.
    const { at } = this.time.moment();
    this.addDecisionRow(owner, session, at, sighting, site, {
      event_type: `ATTENDANCE_${decision.kind.toUpperCase()}`,
      operation_id: operationId,
      decision_state: 'committed',
      committed_at: at,
    });
    // The fix that ends a visit is its last proof, however soon it follows the one before.
    if (session && this.lastKept.get().proofAt !== sighting.at) this.addProof(owner, session, sighting);
  }

  diagnose(owner: Owner | null, code: string, payload: Record<string, unknown> = {}): void {
    // The local list gets every diagnosis, the queue just those with an owner, because its entries
    // are stored under a worker. Both carry the same id and time, so a queued row can be matched
    // with the local record.
    const { diagnosticId, createdAt } = this.note(code, payload);
    if (owner) this.diagnostics.add(diagnosticId, createdAt, owner, { code, payloadJson: JSON.stringify(payload) });
  }

  /** Something that only this phone needs to remember. */
  note(code: string, payload: Record<string, unknown>) {
    const record = { diagnosticId: `diagnostic-${randomUUID()}`, code, createdAt: this.time.moment().at, payload };
    // The record is appended before the cut: with 100 held, it makes 101, and the oldest falls
    // out.
    this.recent.set([...this.recent.get(), record].slice(-RECENT_DIAGNOSTICS));
    return record;
  }

  recentDiagnostics(): Record<string, unknown>[] {
    return this.recent.get();
  }

  dropOldRows(): void {
    for (const queue of [this.decisions, this.diagnostics, this.proofs]) queue.dropOldRows();
  }

  countsOf(workerId: string) {
    // The names on the left follow the order of the array; changing one without the other would
    // swap the counts.
    const [proofs, decisions, diagnostics] = [this.proofs, this.decisions, this.diagnostics].map((queue) =>
      queue.countOf(workerId),
    );
    return { proofs, decisions, diagnostics };
  }

  private addProof(owner: Owner, session: OpenSession, sighting: Sighting): void {
    const { at, latitude, longitude, accuracy, isMocked = false } = sighting;
    this.proofs.add(`proof-${randomUUID()}`, at, owner, {
      projectId: session.projectId,
      sessionId: session.sessionId,
      localEntryId: session.links.localEntryId ?? null,
      latitude,
      longitude,
      accuracy,
      provider: 'fused',
      isMocked,
    });
    this.lastKept.change({ proofAt: at });
  }

  private addDecisionRow(
    owner: Owner,
    session: OpenSession | null,
    createdAt: number,
    sighting: Sighting,
    site: Site | null,
    fields: Record<string, unknown>,
  ): void {
    const { latitude, longitude, accuracy, isMocked = false } = sighting;
    // The limit itself is still strong: 25 m gives `strong_fresh`, 25.1 m `weak_accuracy`.
    const confidence = accuracy <= STRONG_FIX_M ? 'strong_fresh' : 'weak_accuracy';
    // The distance runs to the site's own coordinates, not to the edge of its radius or polygon,
    // so it can be large for a worker who stands well inside a wide site.
    const matches = site
      ? [
          {
            siteId: site.siteId,
            assignedPriority: site.priority,
            distanceMeters: Math.round(metresBetween(site, sighting)),
          },
        ]
      : [];
    // `started_at` is the time of the fix and `decided_at` that of the row: equal for a snapshot,
    // apart for a decision that is made later than its fix. `fields` is spread last, so the
    // caller's values win over the common ones.
    this.decisions.add(`evidence-${randomUUID()}`, createdAt, owner, {
      created_at: createdAt,
      company_id: owner.companyId,
      worker_id: owner.workerId,
      started_at: sighting.at,
      decided_at: createdAt,
      ...(site ? { selected_site: site.siteId, project_id: site.projectId } : {}),
      accuracy,
      provider: 'fused',
      is_mocked: isMocked,
      mobile_session_id: session?.sessionId ?? null,
      confidence_class: confidence,
      geometry_result: {
        selectedSiteResolved: site?.siteId ?? null,
        activeSessionSiteId: session?.siteId ?? null,
        finalMatches: matches,
        location: { latitude, longitude, accuracy, provider: 'fused', isMock: isMocked },
        fixConfidence: { class: confidence },
      },
      ...fields,
    });
  }
}
