/*
 * Builds valid sample inputs for the store's tests. Each builder derives its ids and keys from the
 * one id that it is given and spreads `changes` last, so a test names just what matters to it and
 * can override any default. The samples fit together by sharing the same worker, thread, task and
 * moment.
 */
import { officeTime } from '@/utils/time';
import type {
  FieldActionReceipt,
  FieldActionRequest,
  MobileAgentCommandCancellation,
  MobileAgentScope,
  NewMediaManifest,
  NewWorkerReply,
  PulledCommand,
  PulledFieldSubjectSnapshot,
  PulledPageInput,
  SealedMediaFields,
} from '../types';

/**
 * Date.UTC counts months from zero, so the first 2 means March.
 */
export const NOW = officeTime.told(Date.UTC(2026, 2, 2, 7));
export const DAY = 24 * 3_600_000;

export const ME: MobileAgentScope = { companyId: 'firm', workerId: 'ion', deviceId: 'phone', sessionGeneration: 1 };
/**
 * The same worker on the same phone after another sign-in: only the session generation differs.
 */
export const ME_AGAIN: MobileAgentScope = { ...ME, sessionGeneration: 2 };
/**
 * Shares the company, device and session generation with ME, so only a check of the worker can
 * tell the two apart.
 */
export const COLLEAGUE: MobileAgentScope = { ...ME, workerId: 'vasile' };

/**
 * The scope supplies company, worker and session generation, but no device. A field in `changes`
 * wins over the scope.
 */
export function command(id: string, changes: Partial<PulledCommand> = {}, scope = ME): PulledCommand {
  return {
    commandId: id,
    companyId: scope.companyId,
    workerId: scope.workerId,
    sessionGeneration: scope.sessionGeneration,
    commandType: 'present_message_v1',
    schemaVersion: 1,
    payload: { messageId: `message-${id}`, threadId: 'thread', body: `Text of ${id}` },
    createdAt: NOW,
    ...changes,
  };
}

export function tombstone(
  commandId: string,
  changes: Partial<MobileAgentCommandCancellation> = {},
): MobileAgentCommandCancellation {
  return {
    tombstoneId: `tombstone-${commandId}`,
    commandId,
    commandKey: `key-${commandId}`,
    companyId: ME.companyId,
    workerId: ME.workerId,
    cancelledAt: NOW,
    reasonCode: 'office_cancelled',
    reason: 'Sent by mistake',
    ...changes,
  };
}

/** The first page of a sign-in, unless it is told otherwise. */
export function page(changes: Partial<PulledPageInput> = {}): PulledPageInput {
  // A null `fromCursor` starts from nothing and leads to cursor A. A following page has to pass
  // `fromCursor: 'A'` and a new `nextCursor`.
  return {
    scope: ME,
    protocolVersion: 2,
    runtimeEnabled: true,
    negotiation: { status: 'ready', supportedCommandTypes: ['present_message_v1'], blockedCommand: null },
    commands: [],
    cancellations: [],
    fromCursor: null,
    nextCursor: 'A',
    receivedAt: NOW,
    ...changes,
  };
}

export function subjectPage(
  fromCursor: string | null,
  nextCursor: string | null,
  ...snapshots: PulledFieldSubjectSnapshot[]
) {
  return { protocolVersion: 1, fromCursor, nextCursor, hasMore: false, snapshots };
}

/**
 * The default id is also the subject of `fieldAction`, so a snapshot and an action meet on the
 * same task without further arguments.
 */
export function taskSnapshot(serverRevision: number, subjectId = 'task'): PulledFieldSubjectSnapshot {
  return {
    subject: { subjectType: 'task', subjectId },
    serverRevision,
    payload: { title: 'Wall', workerState: 'new' },
  };
}

export function reply(id: string, changes: Partial<NewWorkerReply> = {}): NewWorkerReply {
  return { scope: ME, clientMessageId: id, threadId: 'thread', body: `Reply ${id}`, createdAt: NOW, ...changes };
}

export function fieldAction(id: string, changes: Partial<FieldActionRequest> = {}): FieldActionRequest {
  // The payload names no base revision. A test of how a snapshot confirms a delivered action has
  // to pass a payload with `taskBaseRevision`.
  return {
    scope: ME,
    operationId: id,
    idempotencyKey: `key-${id}`,
    payloadHash: 'a'.repeat(64),
    actionType: 'task_event',
    subject: { subjectType: 'task', subjectId: 'task', projectId: 'site' },
    payload: { eventType: 'started' },
    occurredAt: NOW,
    ...changes,
  };
}

export function fieldReceipt(id: string, changes: Partial<FieldActionReceipt> = {}): FieldActionReceipt {
  // Identity fields come from a default action of the same id. If the action was built with
  // another key or hash, the receipt needs the same change to match it.
  const { operationId, idempotencyKey, payloadHash } = fieldAction(id);
  const accepted = { status: 'accepted', canonicalEntityId: 'entity', acceptedAt: NOW } as const;
  return { receiptId: `receipt-${id}`, operationId, idempotencyKey, payloadHash, ...accepted, ...changes };
}

/**
 * The sizes agree with the algorithm: 48 hex digits are the 24-byte nonce of XChaCha20, and 100
 * plain bytes plus the 16-byte Poly1305 tag make 116.
 */
export const SEALED_PHOTO: SealedMediaFields = {
  mediaKind: 'photo',
  mimeType: 'image/jpeg',
  encryptedFileUri: 'file:///vault/first.encrypted',
  encryptionAlgorithm: 'xchacha20-poly1305-v1',
  encryptionNonceHex: 'b'.repeat(48),
  plaintextSha256: 'c'.repeat(64),
  plaintextByteLength: 100,
  ciphertextSha256: 'd'.repeat(64),
  ciphertextByteLength: 116,
};

export function photo(id: string, changes: Partial<NewMediaManifest> = {}): NewMediaManifest {
  // One id serves as both media id and message id; override one of them where a test must tell
  // them apart.
  const message = { mediaId: id, clientMessageId: id, threadId: 'thread', metadata: {}, occurredAt: NOW };
  return { scope: ME, ...SEALED_PHOTO, ...message, ...changes };
}
