/*
 * Turns the backend's untyped answer to a pull into a typed page of commands, cancellations,
 * negotiation and subject snapshots. The entry point first settles whether the runtime is switched
 * off, then checks the outer shape, then lets one reader per part go through the members. Each
 * reader throws on the first member it can't accept, and since the page is put together in a
 * single expression, one bad entry fails the whole pull. Company, worker, device and the starting
 * subject cursor are taken from the request, not from the answer.
 */
import {
  FIELD_SUBJECT_TYPES,
  type FieldSubjectSyncPage,
  isOneOf,
  MOBILE_AGENT_V1_COMMAND_TYPES,
  type MobileAgentCommandCancellation,
  type MobileAgentPullNegotiation,
  type MobileAgentPullPage,
  type PulledCommand,
  type PulledFieldSubjectSnapshot,
} from '@/database/mobileAgentV1';
import { finiteOrNull, isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import type { MobileAgentPullRequest } from '../runtime/transport';
import { invalid, isInstant, optionalText, recordOrEmpty, requiredText } from './wire';

/**
 * Compared strictly with the answer's own number; an answer in another version is refused unless
 * it says that the runtime is off.
 */
const PROTOCOL_VERSION = 2;
const SUBJECT_PROTOCOL_VERSION = 1;
/**
 * Given to each command on the phone; a maxAttempts in the answer is not read.
 */
const MAX_COMMAND_ATTEMPTS = 10;
const NEGOTIATION_STATUSES = ['ready', 'manifest_required', 'unsupported_command'] as const;

/**
 * Status and blocked command must agree both ways. With 'ready' or 'manifest_required' the member
 * has to be null, and leaving it out is refused too; with 'unsupported_command' it has to be a
 * record that gives the expected reason.
 */
function readBlockedCommand(status: string, blocked: unknown): MobileAgentPullNegotiation['blockedCommand'] {
  if (status !== 'unsupported_command') {
    if (blocked !== null) throw invalid('pull_negotiation');
    return null;
  }
  if (!isRecord(blocked) || blocked.reason !== 'unsupported_command_type') throw invalid('pull_negotiation');
  return {
    commandId: requiredText(blocked.commandId, 'blocked_command_id'),
    commandKey: requiredText(blocked.commandKey, 'blocked_command_key'),
    commandType: requiredText(blocked.commandType, 'blocked_command_type'),
    reason: blocked.reason,
  };
}

/**
 * The supported types need only be non-blank text here. They are not compared with the types this
 * phone knows, unlike the type of a command itself.
 */
function readNegotiation(raw: PlainRecord, supported: unknown[]): MobileAgentPullNegotiation {
  const status = requiredText(raw.status, 'negotiation_status');
  if (!isOneOf(NEGOTIATION_STATUSES, status)) throw invalid('pull_negotiation');
  return {
    status,
    supportedCommandTypes: supported.map((type) => requiredText(type, 'negotiation_supported_command_type')),
    blockedCommand: readBlockedCommand(status, raw.blockedCommand),
  };
}

/**
 * An unknown type throws instead of being skipped, which refuses the page along with its other
 * commands.
 */
function readCommand(raw: PlainRecord, { session }: MobileAgentPullRequest): PulledCommand {
  const commandType = requiredText(raw.commandType, 'command_type');
  if (!isOneOf(MOBILE_AGENT_V1_COMMAND_TYPES, commandType)) {
    throw new Error(`mobile_agent_unsupported_command:${commandType}`);
  }
  // The id may come as commandId or as _id. A missing createdAt becomes the present office time,
  // while missing limits stay null. The owner is the session that pulled, even if the raw command
  // names another worker.
  return {
    commandId: requiredText(raw.commandId ?? raw._id, 'command_id'),
    companyId: session.companyId,
    workerId: session.workerId,
    sessionGeneration: session.sessionGeneration,
    targetDeviceId: session.deviceId,
    commandType,
    schemaVersion: 1,
    payload: recordOrEmpty(raw.payload),
    createdAt: finiteOrNull(raw.createdAt) ?? officeTime.now(),
    notBefore: finiteOrNull(raw.notBefore),
    expiresAt: finiteOrNull(raw.expiresAt),
    cancelledAt: null,
    maxAttempts: MAX_COMMAND_ATTEMPTS,
  };
}

function readCancellation(
  raw: PlainRecord,
  { session: { companyId, workerId } }: MobileAgentPullRequest,
): MobileAgentCommandCancellation {
  if (!isInstant(raw.cancelledAt)) throw invalid('cancelled_at');
  // A reason of null is accepted as "none given", but an absent one is refused, as undefined is
  // not null.
  return {
    reason: raw.reason === null ? null : requiredText(raw.reason, 'cancellation_reason'),
    tombstoneId: requiredText(raw.tombstoneId, 'cancellation_tombstone_id'),
    commandId: requiredText(raw.commandId ?? raw._id, 'cancellation_command_id'),
    commandKey: requiredText(raw.commandKey, 'cancellation_command_key'),
    reasonCode: requiredText(raw.reasonCode, 'cancellation_reason_code'),
    cancelledAt: raw.cancelledAt,
    companyId,
    workerId,
  };
}

function readSnapshot({ subject: about, serverRevision, deletedAt, payload }: PlainRecord): PulledFieldSubjectSnapshot {
  const subject = recordOrEmpty(about);
  const subjectType = requiredText(subject.subjectType, 'field_subject_type');
  if (!isOneOf(FIELD_SUBJECT_TYPES, subjectType)) throw invalid('field_subject_type');
  // Revision 0 is valid; -1, 1.5 and the text '3' are not.
  if (typeof serverRevision !== 'number' || !Number.isInteger(serverRevision) || serverRevision < 0) {
    throw invalid('field_subject_revision');
  }
  // Null stands for a subject that still exists. Leaving the member out is an error, so a deletion
  // can't be lost through an incomplete snapshot.
  if (deletedAt !== null && !isInstant(deletedAt)) throw invalid('field_subject_deleted_at');
  const projectId = optionalText(subject.projectId, 'field_subject_project_id');
  if (!isRecord(payload)) throw invalid('field_subject_payload');
  const subjectId = requiredText(subject.subjectId, 'field_subject_id');
  return { subject: { subjectType, subjectId, projectId }, serverRevision, payload, deletedAt };
}

function readSubjectSync(raw: unknown, fromCursor: string | null): FieldSubjectSyncPage {
  const { protocolVersion, snapshots, hasMore, nextCursor } = recordOrEmpty(raw);
  if (protocolVersion !== SUBJECT_PROTOCOL_VERSION || !Array.isArray(snapshots) || typeof hasMore !== 'boolean') {
    throw invalid('field_subject_sync');
  }
  // A snapshot that is not a record becomes an empty one first, so it fails with
  // field_subject_type like other incomplete entries.
  return {
    protocolVersion,
    fromCursor,
    nextCursor: nextCursor === null ? null : requiredText(nextCursor, 'field_subject_next_cursor'),
    hasMore,
    snapshots: snapshots.map(recordOrEmpty).map(readSnapshot),
  };
}

/**
 * An empty page for a runtime that is off. The subject cursor is handed back as it came, so the
 * next pull starts from the same place.
 */
function disabledPage(
  { supportedCommandTypes, subjectCursor }: MobileAgentPullRequest,
  nextCursor: string | null,
): MobileAgentPullPage {
  return {
    protocolVersion: PROTOCOL_VERSION,
    runtimeEnabled: false,
    commands: [],
    cancellations: [],
    negotiation: { status: 'ready', supportedCommandTypes, blockedCommand: null },
    subjectSync: {
      protocolVersion: SUBJECT_PROTOCOL_VERSION,
      fromCursor: subjectCursor,
      nextCursor: subjectCursor,
      hasMore: false,
      snapshots: [],
    },
    nextCursor,
  };
}

/** The whole page, or a failure: nothing of an answer that is wrong anywhere reaches the store. */
export function readPullPage(answer: unknown, request: MobileAgentPullRequest): MobileAgentPullPage {
  const { enabled, protocolVersion, commands, cancellations, subjectSync, ...raw } = recordOrEmpty(answer);
  // Anything but text counts as no cursor; on a full page that gives null, and the request's
  // cursor is not put in its place.
  const nextCursor = typeof raw.nextCursor === 'string' ? raw.nextCursor : null;
  // A bare "off" without the current version needs no further members, and falls back to the
  // request's cursor. An "off" that does carry version 2 is read in full below and keeps
  // runtimeEnabled false.
  if (enabled === false && protocolVersion !== PROTOCOL_VERSION)
    return disabledPage(request, nextCursor ?? request.cursor);

  const negotiation = recordOrEmpty(raw.negotiation);
  const supported = negotiation.supportedCommandTypes;
  if (
    protocolVersion !== PROTOCOL_VERSION ||
    !Array.isArray(commands) ||
    !Array.isArray(cancellations) ||
    !Array.isArray(supported)
  ) {
    throw invalid('pull_response');
  }
  // Without subjectSync the page has no such member at all. Null is different: it is read as an
  // empty record and refused for its missing version.
  return {
    protocolVersion,
    runtimeEnabled: enabled !== false,
    negotiation: readNegotiation(negotiation, supported),
    commands: commands.map((one) => readCommand(recordOrEmpty(one), request)),
    cancellations: cancellations.map((one) => readCancellation(recordOrEmpty(one), request)),
    ...(subjectSync !== undefined && { subjectSync: readSubjectSync(subjectSync, request.subjectCursor) }),
    nextCursor,
  };
}
