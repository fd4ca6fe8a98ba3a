/*
 * Carries out one stored command: it picks a function by the command's type, validates the
 * payload, works on the store and calls optional adapters for what lies outside it. The three
 * presenting commands each gather their ids and then meet in `present`, which saves the item
 * before showing it. An adapter's answer is spread last into the result, so its members win over
 * equal names. Failures found here carry a code and a retry flag; errors of adapters and of the
 * inbox write pass through unchanged.
 */
import type {
  MobileAgentCommand,
  MobileAgentCommandType,
  MobileAgentScope,
  MobileAgentV1Store,
  WorkerInboxKind,
} from '@/database/mobileAgentV1';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';

/** Tells the executor whether another attempt can help. Any other error counts as one that may pass. */
export class MobileAgentCommandExecutionError extends Error {
  /**
   * Without this, instances would report the inherited name 'Error'.
   */
  override readonly name = 'MobileAgentCommandExecutionError';

  constructor(
    readonly code: string,
    message: string,
    readonly retryable: boolean,
  ) {
    super(message);
  }
}

export interface RefreshContextRequest {
  commandId: string;
  idempotencyKey: string;
  /** Everything when empty. */
  requestedSections: string[];
  reason: string | null;
}

export interface InboxPresentation {
  expectedOwner: MobileAgentScope;
  commandId: string;
  idempotencyKey: string;
  messageId: string;
  threadId: string;
  taskId: string | null;
  documentId: string | null;
  signIntentId: string | null;
  kind: WorkerInboxKind;
  title: string | null;
  body: string;
}

export interface HealthSnapshotContext<Auth = unknown> {
  /**
   * Handed to `collectHealthSnapshot` as it is; nothing here looks inside it.
   */
  expectedAuth: Auth;
  /** Throws once somebody else is signed in. */
  assertCurrent(): void;
}

export interface HealthSnapshotRequest<Auth = unknown> {
  commandId: string;
  requestedFields: string[];
  expectedOwner: MobileAgentScope;
  expectedAuth?: Auth;
}

type Eventually<T> = T | Promise<T>;

/** What commands do outside the store. The members of an answer go into the command's result. */
export interface MobileAgentCommandAdapters<Auth = unknown> {
  refreshContext?(request: RefreshContextRequest): Eventually<object | undefined>;
  presentInboxItem?(item: InboxPresentation): Eventually<object | undefined>;
  captureHealthSnapshotContext?(expectedOwner: MobileAgentScope): Eventually<HealthSnapshotContext<Auth>>;
  collectHealthSnapshot?(request: HealthSnapshotRequest<Auth>): Eventually<object>;
}

type CommandStore = Pick<MobileAgentV1Store, 'upsertInboxFromCommand' | 'getHealth'>;

type Execution = (
  command: MobileAgentCommand,
  store: CommandStore,
  adapters: MobileAgentCommandAdapters,
) => Promise<PlainRecord>;

/**
 * `satisfies` makes a missing entry for a known command type a compile error, while the wider
 * declared type makes each lookup possibly undefined, which the call below has to allow for.
 */
const EXECUTIONS: Partial<Record<string, Execution>> = {
  refresh_context_v1: refreshContext,
  present_message_v1: presentMessage,
  present_task_v1: presentTask,
  present_document_v1: presentDocument,
  request_health_snapshot_v1: reportHealth,
} satisfies Record<MobileAgentCommandType, Execution>;

/** Runs a leased command and answers its result. A command may run more than once: each step can be repeated. */
export async function executeMobileAgentCommand(
  command: MobileAgentCommand,
  store: CommandStore,
  adapters: MobileAgentCommandAdapters,
): Promise<PlainRecord | undefined> {
  const { schemaVersion, commandType } = command;
  // Checked before the type, so an unknown type with version 2 fails here and does not answer
  // undefined. Another attempt would meet the same stored version, hence not retryable.
  if (schemaVersion !== 1) {
    const message = `Unsupported schema version ${schemaVersion} for ${commandType}`;
    throw new MobileAgentCommandExecutionError('unsupported_schema_version', message, false);
  }
  // A type without an entry is no error: the answer is undefined, which a caller can tell from a
  // result, as that is an object.
  return EXECUTIONS[commandType]?.(command, store, adapters);
}

/**
 * Blank text counts as missing: a title of ' ' becomes null.
 */
function optionalText({ payload }: MobileAgentCommand, member: string): string | null {
  return trimmedOrNull(payload[member]);
}

function requiredText(command: MobileAgentCommand, member: string): string {
  const text = optionalText(command, member);
  if (text !== null) return text;
  const message = `Command ${command.commandId} requires a non-empty ${member}`;
  throw new MobileAgentCommandExecutionError('invalid_payload', message, false);
}

/**
 * Lenient, unlike `requiredText`: anything but an array counts as empty, and unfit members are
 * dropped without an error, so ['sites', 7, ''] gives ['sites']. The texts that stay are not
 * trimmed.
 */
function textList({ payload }: MobileAgentCommand, member: string): string[] {
  const list = payload[member];
  return Array.isArray(list) ? list.filter((text) => typeof text === 'string' && text !== '') : [];
}

/**
 * The owner is read from the command and not from whoever is signed in now. One object goes to the
 * store and to adapters, and freezing it keeps them from changing it for each other.
 */
function ownerOf({ companyId, workerId, deviceId, sessionGeneration }: MobileAgentCommand): MobileAgentScope {
  return Object.freeze({ companyId, workerId, deviceId, sessionGeneration });
}

/**
 * The key depends on the command id alone, so a retry carries the same key as the first attempt
 * and a receiver can recognise the repeat.
 */
function identityOf({ commandId }: MobileAgentCommand) {
  return { commandId, idempotencyKey: `mobile_command:${commandId}` };
}

async function refreshContext(command: MobileAgentCommand, _store: CommandStore, adapters: MobileAgentCommandAdapters) {
  // Refreshing has no part that the store could do alone, so without the adapter this must fail
  // and not report `refreshed: true`. `present` can do without its adapter, since the item is
  // saved anyway.
  if (!adapters.refreshContext) {
    throw new MobileAgentCommandExecutionError('adapter_unavailable', 'refreshContext adapter is not configured', true);
  }
  const requestedSections = textList(command, 'sections');
  const reason = optionalText(command, 'reason');
  const outcome = await adapters.refreshContext({ ...identityOf(command), requestedSections, reason });
  return { refreshed: true, requestedSections, ...outcome };
}

function presentMessage(command: MobileAgentCommand, store: CommandStore, adapters: MobileAgentCommandAdapters) {
  // Both ids have to be in the payload, as a message has no subject from which a fallback could be
  // built.
  const ids = { messageId: requiredText(command, 'messageId'), threadId: requiredText(command, 'threadId') };
  return present(command, store, adapters, { kind: 'message', ...ids }, ids);
}

function presentTask(command: MobileAgentCommand, store: CommandStore, adapters: MobileAgentCommandAdapters) {
  const taskId = requiredText(command, 'taskId');
  const ids = idsOr(`task:${taskId}`, command);
  return present(command, store, adapters, { kind: 'task', taskId, ...ids }, { taskId, messageId: ids.messageId });
}

function presentDocument(command: MobileAgentCommand, store: CommandStore, adapters: MobileAgentCommandAdapters) {
  const document = {
    documentId: requiredText(command, 'documentId'),
    signIntentId: requiredText(command, 'signIntentId'),
  };
  const ids = idsOr(`document:${document.documentId}`, command);
  const reported = { ...document, messageId: ids.messageId };
  return present(command, store, adapters, { kind: 'document', ...document, ...ids }, reported);
}

/**
 * Each id falls back by itself: document 'd' with thread 't' gets the message id 'document:d' and
 * keeps 't'. The fallback comes from the subject's id and nothing random, so a retry arrives at
 * the same ids.
 */
function idsOr(fallback: string, command: MobileAgentCommand) {
  return {
    messageId: optionalText(command, 'messageId') ?? fallback,
    threadId: optionalText(command, 'threadId') ?? fallback,
  };
}

type Presented = Pick<InboxPresentation, 'kind' | 'messageId' | 'threadId'> & Partial<InboxPresentation>;

/** The inbox comes first: the worker has the item even when it cannot be shown. */
async function present(
  command: MobileAgentCommand,
  store: CommandStore,
  adapters: MobileAgentCommandAdapters,
  presented: Presented,
  reported: PlainRecord,
): Promise<PlainRecord> {
  // Ids that the kind does not have become null, so the adapter gets every member of
  // `InboxPresentation`.
  const { kind, messageId, threadId, taskId = null, documentId = null, signIntentId = null } = presented;
  // Read before the first write: a command without a body fails here and leaves no inbox row
  // behind. The callers have checked the required ids by then.
  const words = { body: requiredText(command, 'body'), title: optionalText(command, 'title') };
  const item = { kind, messageId, threadId, taskId, ...words };
  await store.upsertInboxFromCommand({ ...item, command, senderLabel: optionalText(command, 'senderLabel') });
  // A rejection here fails the whole command but leaves the row; the retry upserts it again and
  // makes another attempt to show it. Without an adapter the command succeeds with `presented:
  // false`.
  const outcome = await adapters.presentInboxItem?.({
    ...item,
    ...identityOf(command),
    expectedOwner: ownerOf(command),
    documentId,
    signIntentId,
  });
  return { persisted: true, presented: Boolean(adapters.presentInboxItem), ...reported, ...outcome };
}

/** Asks after every wait who is signed in: one worker's phone is never reported under another's name. */
async function reportHealth(command: MobileAgentCommand, store: CommandStore, adapters: MobileAgentCommandAdapters) {
  const expectedOwner = ownerOf(command);
  const context = await adapters.captureHealthSnapshotContext?.(expectedOwner);
  context?.assertCurrent();
  // A failed read is held as null until the owner has been checked again. Thrown at once, it would
  // hide a change of owner behind an error that invites a retry.
  const localStore = await store.getHealth(expectedOwner).catch(() => null);
  context?.assertCurrent();
  if (!localStore) {
    const message = 'Local health is unknown because the original owner scope could not be read';
    throw new MobileAgentCommandExecutionError('health_snapshot_local_scope_unavailable', message, true);
  }
  const requestedFields = textList(command, 'fields');
  const collected = await adapters.collectHealthSnapshot?.({
    commandId: command.commandId,
    requestedFields,
    expectedOwner,
    expectedAuth: context?.expectedAuth,
  });
  context?.assertCurrent();
  // Put together only after the last check. The time and the local health are defaults: a
  // collector that answers `capturedAt: 7` replaces the office time.
  return { capturedAt: officeTime.now(), requestedFields, localStore, ...collected };
}
