/*
 * Takes in one cancellation of a pulled page: its tombstone is inserted or matched with the stored
 * one, and then applied if the command is already here. The row is found by command id, so a
 * second tombstone with another id for the same command is refused as a collision. The ownership
 * of the command is checked only after the tombstone is written, which relies on the page's
 * transaction to undo it.
 */
import { isSameOwner } from '@/store/auth/owner';
import { demand } from '@/utils/importValues';
import { trimmedOrNull } from '@/utils/plainData';
import { findRow, hasValues, insertRow, updateRow } from '../../../sql';
import type { MobileAgentCommandCancellation } from '../../types';
import { applyCancellationToCommand, CANCELLATIONS_TABLE } from '../cancellations';
import { assertNonEmpty, isTimestamp } from '../checks';
import { findCommand } from '../commandRows';
import { workerColumns } from '../rows';
import type { IntakeOutcome, PageIntake } from './intake';

const MAX_REASON_CHARS = 500;

export async function storePulledTombstone(
  page: PageIntake,
  tombstone: MobileAgentCommandCancellation,
): Promise<IntakeOutcome> {
  const { db, scope, receivedAt } = page;
  const { commandId, tombstoneId, reasonCode } = tombstone;
  assertTombstone(page, tombstone);
  // Cut before the comparison: a repeat with NOW + 0.5 matches the stored NOW.
  const cancelledAt = Math.trunc(tombstone.cancelledAt);
  const pageReason = trimmedOrNull(tombstone.reason);
  const key = { command_id: commandId };
  // A repeat must agree in all of these. The reason is left out, so a different wording is no
  // collision.
  const identity = {
    ...workerColumns(scope),
    tombstone_id: tombstoneId,
    command_key: tombstone.commandKey,
    reason_code: reasonCode,
    cancelled_at: cancelledAt,
  };

  const stored = await findRow(db, CANCELLATIONS_TABLE, key);
  const storedReason = trimmedOrNull(stored?.reason);
  // The first reason stays in the row, and a later page can only fill in a missing one.
  const changes = { reason: storedReason ?? pageReason, updated_at: receivedAt };
  if (stored) {
    demand(hasValues(stored, identity), `cancellation id collision detected for ${commandId}`);
    await updateRow(db, CANCELLATIONS_TABLE, key, changes);
  } else {
    demand(!page.isReplay, `replayed pull page introduced unseen cancellation ${commandId}`);
    await insertRow(db, CANCELLATIONS_TABLE, { ...key, ...identity, ...changes, received_at: receivedAt });
  }

  // Without its command the tombstone waits, and takes effect when the command arrives.
  const command = await findCommand(db, commandId);
  if (command) {
    demand(isSameOwner(command, scope), `cancellation scope collision detected for ${commandId}`);
    const reason = pageReason ?? storedReason;
    // A repeat is applied again as well, so this call also meets commands that are already
    // cancelled or finished.
    await applyCancellationToCommand(db, command, { tombstoneId, cancelledAt, reasonCode, reason }, receivedAt);
  }
  return stored ? 'duplicate' : 'inserted';
}

function assertTombstone({ scope }: PageIntake, tombstone: MobileAgentCommandCancellation): void {
  const name = `cancellation ${tombstone.commandId}`;
  demand(isSameOwner(tombstone, scope), `${name} is outside the authenticated worker scope`);
  for (const field of ['tombstoneId', 'commandId', 'commandKey', 'reasonCode'] as const) {
    assertNonEmpty(tombstone[field], `cancellation.${field}`);
  }
  demand(isTimestamp(tombstone.cancelledAt), `${name} has an invalid timestamp`);
  // The reason is measured after trimming, and a missing one counts as empty: 500 characters pass,
  // 501 do not.
  const reason = trimmedOrNull(tombstone.reason) ?? '';
  demand(reason.length <= MAX_REASON_CHARS, `${name} reason exceeds the safety limit`);
}
