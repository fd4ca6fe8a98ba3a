/*
 * Takes in one command of a pulled page: a new id is inserted, while a known one must be the same
 * command and is then refreshed or moved to the new sign-in. A cancellation, from a stored
 * tombstone or from a flag on the command, rules out that takeover and is applied last, when the
 * row is sure to exist. The functions write through the connection of the page's transaction, so a
 * failed demand also undoes the entries stored before it.
 */
import { isSameOwner } from '@/store/auth/owner';
import { demand } from '@/utils/importValues';
import { type Columns, hasValues, insertRow } from '../../../sql';
import { mayBeBlanked } from '../../retention';
import { AGENT_STATES, COMMAND_STATES } from '../../states';
import { isOneOf, MOBILE_AGENT_V1_COMMAND_TYPES } from '../../typeLists';
import type { MobileAgentCommand, PulledCommand } from '../../types';
import { applyCancellationToCommand, type Cancellation, findCancellation } from '../cancellations';
import { assertNonEmpty, isCount } from '../checks';
import { appendJournal, COMMANDS, findCommand, findCommandRow, mapCommand, updateCommand } from '../commandRows';
import { NO_ERROR, NO_LEASE } from '../leases';
import { insertReceipt } from '../receipts';
import { workerColumns } from '../rows';
import type { IntakeOutcome, PageIntake } from './intake';

const MAX_PAYLOAD_CHARS = 262_144;
const DEFAULT_ATTEMPTS = 5;

export async function storePulledCommand(page: PageIntake, command: PulledCommand): Promise<IntakeOutcome> {
  const { db, receivedAt } = page;
  const { commandId } = command;
  assertCommand(page, command);
  const cancellation = await findEffectiveCancellation(page, command);
  const row = await findCommandRow(db, commandId);

  if (row) {
    demand(isSameCommand(row, command), `command id collision detected for ${commandId}`);
    // A cancelled command is not taken over, since that could set it back to pending and clear its
    // cancellation time.
    if (!cancellation) await takeOverRepeat(page, mapCommand(row), command);
  } else {
    demand(!page.isReplay, `replayed pull page introduced unseen command ${commandId}`);
    await insertCommand(page, command, cancellation);
  }
  // Repeats get here too. The receipt id holds the generation, so a new sign-in has its own
  // receipt even for a command that has finished.
  await insertReceivedReceipt(page, command);
  // The row is read again because it may have been inserted or changed just above. Either branch
  // leaves one behind, so it cannot be null here.
  if (cancellation) await applyCancellationToCommand(db, (await findCommand(db, commandId))!, cancellation, receivedAt);
  return row ? 'duplicate' : 'inserted';
}

/**
 * A missing payload counts as an empty object for the size limit, the comparison and the stored
 * text alike.
 */
const payloadText = (command: PulledCommand) => JSON.stringify(command.payload ?? {});

function assertCommand({ scope }: PageIntake, command: PulledCommand): void {
  const { commandId, commandType, schemaVersion } = command;
  demand(isSameOwner(command, scope), `command ${commandId} is outside the authenticated worker scope`);
  demand(isOneOf(MOBILE_AGENT_V1_COMMAND_TYPES, commandType), `unsupported command type: ${commandType}`);
  assertNonEmpty(commandId, 'commandId');
  demand(isCount(command.sessionGeneration), `command ${commandId} has an invalid session generation`);
  demand(isCount(schemaVersion) && schemaVersion >= 1, `command ${commandId} has an invalid schema version`);
  demand(
    payloadText(command).length <= MAX_PAYLOAD_CHARS,
    `command ${commandId} payload exceeds the local safety limit`,
  );
}

async function findEffectiveCancellation(
  { db, scope }: PageIntake,
  { commandId, cancelledAt }: PulledCommand,
): Promise<Cancellation | null> {
  // A stored tombstone goes before the flag on the command, and one of another worker stops the
  // page instead of cancelling.
  const tombstone = await findCancellation(db, commandId);
  if (tombstone) {
    demand(isSameOwner(tombstone, scope), `cancellation scope collision detected for ${commandId}`);
    return tombstone;
  }
  if (typeof cancelledAt !== 'number') return null;
  // Command a with the flag 7 gives "legacy:a:7". Nothing random goes in, so a repeat names the
  // same cancellation.
  const tombstoneId = `legacy:${commandId}:${cancelledAt}`;
  return { tombstoneId, cancelledAt, reasonCode: 'legacy_command_flag', reason: null };
}

function identityColumns(command: PulledCommand): Columns {
  // The generation is left out because it changes with each sign-in, and the payload because it
  // may have been blanked and is compared separately.
  return { ...workerColumns(command), command_type: command.commandType, schema_version: command.schemaVersion };
}

/** A new sign-in may get a command again whose payload was blanked long ago. Refusing it would stop every later page. */
function isSameCommand(row: Columns, command: PulledCommand): boolean {
  const storedText = String(row.payload_json);
  // Payloads are compared as text, so the same keys in another order count as a different payload.
  const isSamePayload = storedText === payloadText(command) || mayBeBlanked(mapCommand(row).state, storedText);
  return isSamePayload && hasValues(row, identityColumns(command));
}

/** The command as it waits for its first run under the page's generation. */
function waitingColumns({ scope }: PageIntake, command: PulledCommand): Columns {
  // The payload is among these columns so that a takeover restores one that was blanked. Times
  // that the page leaves out become null.
  return {
    session_generation: command.sessionGeneration,
    device_id: scope.deviceId,
    target_device_id: command.targetDeviceId ?? null,
    payload_json: payloadText(command),
    state: 'pending',
    attempt_count: 0,
    not_before: command.notBefore ?? null,
    expires_at: command.expiresAt ?? null,
  };
}

async function insertCommand(page: PageIntake, command: PulledCommand, cancellation: Cancellation | null) {
  const { db, receivedAt: now } = page;
  const { commandId, serverSequence = null } = command;
  // Without maxAttempts the command gets 5, and a 0 is raised to 1. A known cancellation leaves
  // its time here, but the state is pending until storePulledCommand applies it.
  await insertRow(db, COMMANDS.table, {
    command_id: commandId,
    ...identityColumns(command),
    ...waitingColumns(page, command),
    server_sequence: serverSequence,
    max_attempts: Math.max(command.maxAttempts ?? DEFAULT_ATTEMPTS, 1),
    cancelled_at: cancellation?.cancelledAt ?? null,
    created_at: command.createdAt,
    received_at: now,
    updated_at: now,
  });
  const metadata = { serverSequence };
  await appendJournal(db, { commandId, attemptCount: 0 }, { stage: 'received', outcome: 'persisted', metadata, now });
}

async function takeOverRepeat(page: PageIntake, stored: MobileAgentCommand, command: PulledCommand): Promise<void> {
  // Any other generation counts as a new sign-in, not just a higher one. A state that neither
  // branch names is left untouched, as with a command that has succeeded.
  if (stored.sessionGeneration !== command.sessionGeneration) {
    if (COMMAND_STATES.open.includes(stored.state)) await rebind(page, stored, command);
    else if (stored.state === 'processing') await rebindLeased(page, stored, command);
  } else if (isOneOf(AGENT_STATES.active, stored.state)) {
    // A null from the page keeps the stored time, so a repeat can move a time but not remove it.
    const window = {
      not_before: command.notBefore ?? stored.notBefore,
      expires_at: command.expiresAt ?? stored.expiresAt,
    };
    await updateCommand(page.db, stored.commandId, window, page.receivedAt);
  }
}

async function rebind(page: PageIntake, stored: MobileAgentCommand, command: PulledCommand): Promise<void> {
  // The cancellation time may be cleared, because this is reached only when no cancellation was
  // found.
  const cleared = { ...NO_LEASE, ...NO_ERROR, next_attempt_at: null, cancelled_at: null, completed_at: null };
  await moveToGeneration(page, stored, command, { ...waitingColumns(page, command), ...cleared });
}

/**
 * Its process may have been killed, and the server sends it once to a sign-in: left behind, it would never run. Its
 * holder may as well be at work, so the lease stands.
 */
function rebindLeased(page: PageIntake, stored: MobileAgentCommand, command: PulledCommand): Promise<void> {
  // The state has to come after the spread, which would otherwise make it pending. The lease
  // columns are not named and so keep their values, while the attempts start again at 0.
  return moveToGeneration(page, stored, command, { ...waitingColumns(page, command), state: 'processing' });
}

async function moveToGeneration(
  page: PageIntake,
  stored: MobileAgentCommand,
  command: PulledCommand,
  changes: Columns,
): Promise<void> {
  const { db, receivedAt: now } = page;
  const { commandId } = command;
  await updateCommand(db, commandId, changes, now);
  // The stored command was read before the update, so it still names the old generation and
  // device.
  const metadata = {
    fromSessionGeneration: stored.sessionGeneration,
    toSessionGeneration: command.sessionGeneration,
    fromDeviceId: stored.deviceId,
    toDeviceId: page.scope.deviceId,
  };
  await appendJournal(
    db,
    { commandId, attemptCount: 0 },
    { stage: 'session_rotation', outcome: 'rebound', metadata, now },
  );
}

function insertReceivedReceipt({ db, scope, receivedAt }: PageIntake, command: PulledCommand): Promise<void> {
  const { commandId, commandType, sessionGeneration } = command;
  return insertReceipt(db, {
    receiptId: `command_received:${commandId}:${sessionGeneration}`,
    commandId,
    scope: { ...scope, sessionGeneration },
    kind: 'command_received',
    payload: { commandId, commandType, receivedAt, deviceId: scope.deviceId },
    now: receivedAt,
  });
}
