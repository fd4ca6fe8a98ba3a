/*
 * Stores one pulled page of commands, cancellations and field subject snapshots in a single
 * transaction, and moves the cursors along with it. The page is checked without the database
 * first, then its cursors are held against the stored ones, then the entries are written, and the
 * remaining state entries last. Whether the page is a replay is settled before any write and
 * handed on with the intake, so that the command and tombstone steps can refuse entries a replay
 * should not contain.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { officeTime } from '@/utils/time';
import type { FieldSubjectSyncPage, PulledPageInput, PullPersistResult } from '../../types';
import { type ConnectionSource, transact } from '../context';
import { upsertFieldSubjectSnapshotTx } from '../snapshots';
import type { PageIntake } from './intake';
import { assertPage } from './pageChecks';
import { storePulledCommand } from './pulledCommands';
import { storePulledTombstone } from './pulledTombstones';
import { decodeCursor, encodeCursor, readEntry, writeEntry } from './state';

export {
  getFieldSubjectPullCursor,
  getNegotiationState,
  getPullCursor,
  getRuntimeEnabledState,
  hasFieldSubjectsLeft,
} from './state';

/** A page is stored whole, with both its cursors, or not at all. */
export async function persistPulledPage(source: ConnectionSource, page: PulledPageInput): Promise<PullPersistResult> {
  assertPage(page);
  const { scope, subjectSync, negotiation, runtimeEnabled, nextCursor, receivedAt = officeTime.now() } = page;

  return transact(source, 'persist_pulled_page', async (db) => {
    const isReplay = await judgeCommandCursor(db, page);
    const subjectCursor = decodeCursor(await readEntry(db, scope, 'field_subject_pull_cursor_v1'));
    if (subjectSync) assertContinues('field subject', subjectCursor, subjectSync);

    const intake = { db, scope, receivedAt, isReplay };
    const commands = { inserted: 0, duplicate: 0 };
    // Commands go in before cancellations, so a tombstone finds its command even when both come in
    // one page. The outcome is itself the name of the counter to raise.
    for (const command of page.commands) commands[await storePulledCommand(intake, command)] += 1;
    const tombstones = { inserted: 0, duplicate: 0 };
    for (const tombstone of page.cancellations) tombstones[await storePulledTombstone(intake, tombstone)] += 1;
    const applied = subjectSync ? await storeSubjectPage(intake, subjectSync, subjectCursor) : 0;

    if (!isReplay) {
      await writeEntry(db, scope, 'pull_cursor', encodeCursor(nextCursor), receivedAt);
      await writeEntry(db, scope, 'pull_initialized', '1', receivedAt);
    }
    // A server that is switched off tells nothing of them.
    if (subjectSync && runtimeEnabled) {
      // A page from S to S gives false even with hasMore set, while S to T with hasMore gives
      // true.
      const leadsOn = subjectSync.hasMore && subjectSync.nextCursor !== subjectSync.fromCursor;
      await writeEntry(db, scope, 'field_subjects_left_v1', String(leadsOn), receivedAt);
    }
    // These two are written for a replay as well, so a repeated page can still switch the phone
    // off.
    await writeEntry(db, scope, 'pull_negotiation_v2', JSON.stringify(negotiation), receivedAt);
    await writeEntry(db, scope, 'runtime_enabled_v2', String(runtimeEnabled), receivedAt);

    return {
      insertedCommands: commands.inserted,
      duplicateCommands: commands.duplicate,
      insertedCancellations: tombstones.inserted,
      duplicateCancellations: tombstones.duplicate,
      nextCursor,
      replayedPage: isReplay,
      negotiation,
      runtimeEnabled,
      appliedSubjectSnapshots: applied,
      staleSubjectSnapshots: (subjectSync?.snapshots.length ?? 0) - applied,
      nextSubjectCursor: subjectSync?.nextCursor ?? subjectCursor,
    };
  });
}

/** Answers whether the page is a replay, and refuses one that does not fit. */
async function judgeCommandCursor(db: SqliteConnection, page: PulledPageInput): Promise<boolean> {
  // The flag tells a phone that never pulled from one whose stored cursor is null. A first page
  // from null to null is therefore no replay and may bring new commands.
  if ((await readEntry(db, page.scope, 'pull_initialized')) !== '1') {
    demand(page.fromCursor === null, 'first pull page must start from a null cursor');
    return false;
  }
  const cursor = decodeCursor(await readEntry(db, page.scope, 'pull_cursor'));
  assertContinues('pull', cursor, page);
  return cursor === page.nextCursor;
}

/** A page starts where the phone stands, or repeats the one that brought it there. */
function assertContinues(stream: string, cursor: string | null, page: PulledPageInput | FieldSubjectSyncPage): void {
  // With the phone at A, a page from A to B goes on and one from null to A is a repeat. One from B
  // to C is refused, as what lies between A and B would be skipped.
  demand(
    cursor === page.fromCursor || cursor === page.nextCursor,
    `stale ${stream} page: local cursor=${cursor}, page starts=${page.fromCursor}`,
  );
}

/** Answers how many snapshots were applied. */
async function storeSubjectPage(
  { db, scope, receivedAt }: PageIntake,
  { snapshots, nextCursor }: FieldSubjectSyncPage,
  cursor: string | null,
): Promise<number> {
  let applied = 0;
  for (const snapshot of snapshots) {
    if ((await upsertFieldSubjectSnapshotTx(db, { ...snapshot, scope, receivedAt })).applied) applied += 1;
  }
  if (cursor !== nextCursor) {
    await writeEntry(db, scope, 'field_subject_pull_cursor_v1', encodeCursor(nextCursor), receivedAt);
  }
  return applied;
}
