/*
 * Decides on the field actions that a phone sends, and stores a verdict that is answered as a
 * receipt. An action must first match its sender and its own content hash; then it is compared
 * with earlier ones by its two ids, and only a new one reaches a feature's handler. The handler
 * writes through `alone`, whereas the verdict goes through the outer writer, so a refusal undoes
 * the handler's writes and is still recorded.
 */
import { type Infer, v } from 'convex/values';
import { isRecord } from '../../define';
import type { FieldContext } from '../../fieldWork/feature';
import * as features from '../../fieldWork/features';
import type { Document } from '../../store';
import { isOnSite } from '../access';
import { hashOf } from '../sessions';
import { ownerOf } from './access';
import { alone } from './alone';
import { SUBJECT_TYPES } from './subjects';

const anyRecord = v.record(v.string(), v.any());

export const sentFieldAction = v.object({
  companyId: v.string(),
  workerId: v.string(),
  deviceId: v.string(),
  sessionGeneration: v.number(),
  originSessionGeneration: v.number(),
  operationId: v.string(),
  idempotencyKey: v.string(),
  payloadHash: v.string(),
  actionType: v.string(),
  subject: v.object({
    subjectType: v.union(...SUBJECT_TYPES.map((type) => v.literal(type))),
    subjectId: v.string(),
    projectId: v.optional(v.union(v.string(), v.null())),
  }),
  payload: anyRecord,
  evidence: v.optional(anyRecord),
  occurredAt: v.number(),
});

type Sent = Infer<typeof sentFieldAction>;

interface Verdict {
  status: 'accepted' | 'review_required' | 'rejected';
  canonicalEntityId: string | null;
  reasonCode: string | null;
}

declare module '../../schema' {
  interface Tables {
    agentFieldActions: OfWorker & Verdict & { action: Sent };
  }
}

/**
 * Gives equal values the same text whatever the order of their members: `{b: 1, a: [2]}` becomes
 * `{"a":[2],"b":1}`. Members that are undefined are dropped at every depth, and the template joins
 * the lists with commas.
 */
function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical)}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  // The locale is fixed so that the order does not follow the machine's settings. Another order
  // would give another hash.
  members.sort(([one], [other]) => one.localeCompare(other, 'en'));
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonical(member)}`)}}`;
}

function contentHashOf({ actionType, subject, payload, evidence, occurredAt }: Sent): string {
  // Latitude decides for both coordinates: where it is null or missing, the longitude is not
  // hashed either.
  const hasPlace = (evidence?.latitude ?? null) !== null;
  // Only these members of the evidence count for the hash. A null accuracy or archive reference
  // and an empty provider become undefined, which `canonical` drops, so they hash like absent
  // ones.
  const hashed = evidence && {
    capturedAt: evidence.capturedAt,
    locationState: evidence.locationState,
    mockState: evidence.mockState,
    accuracyM: evidence.accuracyM ?? undefined,
    archiveRef: evidence.archiveRef ?? undefined,
    provider: evidence.provider || undefined,
    latitude: hasPlace ? evidence.latitude : undefined,
    longitude: hasPlace ? evidence.longitude : undefined,
  };
  // A missing project and a null one hash alike.
  const about = { ...subject, projectId: subject.projectId ?? null };
  return hashOf(canonical({ version: 1, actionType, subject: about, payload, evidence: hashed ?? null, occurredAt }));
}

const rejected = (reasonCode: string): Verdict => ({ status: 'rejected', canonicalEntityId: null, reasonCode });
const forReview = (reasonCode: string): Verdict => ({ status: 'review_required', canonicalEntityId: null, reasonCode });

function apply(context: FieldContext, action: Sent): Verdict {
  const { subjectType, subjectId, projectId } = action.subject;
  const sites = [projectId, subjectType === 'site' ? subjectId : null];
  // A named project and a site that is itself the subject are both checked, and for the time of
  // the action, not of its arrival.
  if (sites.some((site) => site && !isOnSite(context.db, context.worker, site, action.occurredAt)))
    return rejected('project_forbidden');

  const handlers = Object.values(features).flatMap(({ actions = {} }) => Object.entries(actions));
  // If two features handle the same action type, the first one found gets it.
  const handle = handlers.find(([actionType]) => actionType === action.actionType)?.[1];
  if (!handle) return forReview('action_type_unsupported');
  const outcome = alone(context.db, (db) => handle({ ...context, db }, action));
  if ('refused' in outcome) return rejected(outcome.refused);
  // A string is the id of the entity concerned; any other answer carries a review code. What the
  // handler wrote before asking for review stays, because only a refusal undoes it.
  if (typeof outcome.value !== 'string') return forReview(outcome.value.reviewCode);
  return { status: 'accepted', canonicalEntityId: outcome.value, reasonCode: null };
}

function receiptOf({
  _id,
  _creationTime,
  action,
  status,
  canonicalEntityId,
  reasonCode,
}: Document<'agentFieldActions'>) {
  const { operationId, idempotencyKey, payloadHash } = action;
  return {
    receiptId: _id,
    operationId,
    idempotencyKey,
    payloadHash,
    status,
    canonicalEntityId,
    reasonCode,
    acceptedAt: _creationTime,
  };
}

/** Applies the action once, however often it comes, and answers its receipt. */
export function ingestFieldAction(context: FieldContext, deviceId: string, action: Sent) {
  const { db, worker } = context;
  const record = (verdict: Verdict) =>
    receiptOf(db.insert('agentFieldActions', { ...ownerOf(worker), ...verdict, action }));
  // The verdict is stored under the worker of the context, not under the one that the action
  // names.
  if (action.companyId !== worker.companyId || action.workerId !== worker._id || action.deviceId !== deviceId) {
    return record(rejected('owner_mismatch'));
  }
  if (action.payloadHash !== contentHashOf(action)) return record(rejected('payload_hash_mismatch'));

  // A refusal does not use up its key.
  const known = db.first(
    'agentFieldActions',
    ({ workerId, status, action: earlier }) =>
      workerId === worker._id &&
      status !== 'rejected' &&
      (earlier.operationId === action.operationId || earlier.idempotencyKey === action.idempotencyKey),
  );
  if (!known) return record(apply(context, action));
  // One shared id is enough to be found as known, but a repeat must agree in all three. The same
  // operation id with another payload hash is a collision and is not applied.
  const isRepeat = (['operationId', 'idempotencyKey', 'payloadHash'] as const).every(
    (id) => known.action[id] === action[id],
  );
  if (!isRepeat) return record(rejected('idempotency_collision'));
  // A repeat gets the first receipt's id and time. Only "accepted" turns into "duplicate"; an
  // action under review is answered as such again.
  return { ...receiptOf(known), status: known.status === 'accepted' ? 'duplicate' : known.status };
}
