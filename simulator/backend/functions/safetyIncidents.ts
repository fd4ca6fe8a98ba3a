/*
 * Accepts a fall or an SOS reported by a worker's phone and answers with a receipt, so that a
 * report sent twice is stored once. The session and the identities are checked first, then the
 * report is compared with the worker's earlier ones by key and by a hash of its contents. Only a
 * new report goes on to the checks of place and project and is stored; a repeat gets its receipt
 * from the stored incident.
 */
import { v } from 'convex/values';
import { mutation, refusal } from '../define';
import { isOnSite } from '../rules/access';
import { ownerOf } from '../rules/agent/access';
import { fingerprintOf } from '../rules/fingerprint';
import { findSession } from '../rules/sessions';
import type { Document } from '../store';

/**
 * Merges this table into the shared Tables interface, which gives the store's calls below their
 * types.
 */
declare module '../schema' {
  interface Tables {
    safetyIncidents: OfWorker & {
      type: string;
      projectId?: string;
      occurredAt: number;
      location?: { lat: number; lng: number };
      accelerometerData?: { impactMagnitude?: number; pattern?: string; priorActivity?: string };
      operationId: string;
      idempotencyKey: string;
      localAlertId: string;
      semanticHash: string;
      acceptedAt: number;
    };
  }
}

const WIRE_VERSION = 'safety_incident_v2';
/**
 * From 8 to 128 letters, digits, dots, underscores, colons or hyphens; a UUID with its 36
 * characters fits.
 */
const DELIVERY_ID = /^[A-Za-z0-9._:-]{8,128}$/;
const text = v.optional(v.string());

/**
 * Everything but disposition and replayed comes from the stored incident or a constant, so a
 * repeat carries the same ids and acceptedAt as the first receipt.
 */
function receiptOf(incident: Document<'safetyIncidents'>, replayed: boolean) {
  const { _id, operationId, idempotencyKey, localAlertId, occurredAt, semanticHash, acceptedAt } = incident;
  return {
    wireVersion: WIRE_VERSION,
    receiptVersion: 'safety_report_receipt_v2',
    operationId,
    idempotencyKey,
    localAlertId,
    reportedOccurredAt: occurredAt,
    receiptId: `receipt:${_id}`,
    canonicalIncidentId: _id,
    semanticHash,
    semanticHashVersion: 'safety_report_semantics_v1',
    acceptedAt,
    sourceRevision: '1',
    rootCorrelationId: operationId,
    episodeId: `episode:${_id}`,
    activationId: `activation:${_id}`,
    activationGeneration: 1,
    disposition: replayed ? 'replayed_same_semantics' : 'applied',
    replayed,
  };
}

/** The phone tells its refusals apart by their words. */
export const reportIncident = mutation({
  args: {
    sessionToken: v.string(),
    workerId: v.string(),
    projectId: text,
    type: v.union(v.literal('fall_detected'), v.literal('manual_sos')),
    location: v.optional(v.object({ lat: v.number(), lng: v.number() })),
    accelerometerData: v.optional(
      v.object({ impactMagnitude: v.optional(v.number()), pattern: text, priorActivity: text }),
    ),
    v2: v.object({
      wireVersion: v.literal(WIRE_VERSION),
      operationKind: v.literal('report'),
      operationId: v.string(),
      idempotencyKey: v.string(),
      localAlertId: v.string(),
      occurredAt: v.number(),
    }),
  },
  run: ({ db, now }, { sessionToken, workerId, v2, ...facts }) => {
    const signedIn = findSession(db, sessionToken, now);
    if (typeof signedIn === 'string') throw refusal('invalid_session', 'Invalid worker session');
    const { worker } = signedIn;
    if (worker._id !== workerId) throw refusal('unauthorized', 'A worker reports only his own incidents');
    const { operationId, idempotencyKey, localAlertId, occurredAt } = v2;
    if (![operationId, idempotencyKey, localAlertId].every((id) => DELIVERY_ID.test(id))) {
      throw refusal('safety_report_v2_identity_invalid', 'An identity is malformed');
    }
    // Refuses zero, negative numbers, fractions and NaN.
    if (!Number.isSafeInteger(occurredAt) || occurredAt <= 0) {
      throw refusal('safety_report_v2_occurred_at_invalid', 'That is no time');
    }

    const { type, projectId, location, accelerometerData: impact } = facts;
    // Flattened into fixed positions, so the order of keys in the phone's objects cannot alter the
    // hash.
    const measured = [location?.lat, location?.lng, impact?.impactMagnitude, impact?.pattern, impact?.priorActivity];
    // The idempotency key is left out: the hash says what was reported, the key under which name.
    // Any change to this list changes the hash, and repeats of reports already stored would then
    // be refused as conflicts.
    const semanticHash = `sha256:${fingerprintOf([operationId, localAlertId, occurredAt, type, projectId, measured])}`;
    const earlier = db.all('safetyIncidents', (one) => one.workerId === workerId);
    const known = earlier.find((one) => one.idempotencyKey === idempotencyKey);
    // Suppose key K1 is stored with operation A. The same report under K1 is a replay; K1 with
    // another time is a semantic conflict; A under K2 is an identity conflict. The replay is
    // answered before the project is checked, so a retry still gets its receipt if the worker has
    // left the project since.
    if (known?.semanticHash === semanticHash) return receiptOf(known, true);
    if (known) throw refusal('semantic_conflict', 'The key belongs to another report');
    if (earlier.some((one) => one.operationId === operationId || one.localAlertId === localAlertId)) {
      throw refusal('identity_conflict', 'The alert was reported under another key');
    }

    // Written as a negated range so that NaN, which fails every comparison, is refused too. The
    // bounds themselves, 90 and 180, are accepted.
    if (location && !(Math.abs(location.lat) <= 90 && Math.abs(location.lng) <= 180)) {
      throw refusal('invalid_location', 'Invalid incident location');
    }
    // A report without a project skips this check. The wording separates a project of the worker's
    // company from one that is unknown or of another company.
    if (projectId !== undefined && !isOnSite(db, worker, projectId)) {
      const isOfCompany = db.get('projects', projectId)?.companyId === worker.companyId;
      throw refusal('project_unavailable', isOfCompany ? 'Project not assigned' : 'Project not found');
    }
    const identity = { operationId, idempotencyKey, localAlertId, semanticHash };
    // The facts hold type, project, location and impact; occurredAt came inside v2 and is added by
    // itself.
    const incident = { ...ownerOf(worker), ...facts, ...identity, occurredAt, acceptedAt: now };
    return receiptOf(db.insert('safetyIncidents', incident), false);
  },
});
