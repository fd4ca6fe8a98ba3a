/*
 * Turns the worker's outbox rows into numbered, linked packs, one chain for each project. A
 * capture compares the rows with what was last exported, seals the differences after the barrier
 * and then notes the new exported state, all in one transaction. The same comparison, run without
 * sealing, tells whether something is still uncopied.
 */
import { randomUUID } from 'node:crypto';
import {
  barrierRecord,
  buildPack,
  MAX_PACK_RECORDS,
  NATIVE_OUTBOX_TABLE,
  type RecoveryPackRecord,
  type RecoveryRow,
  type RecoveryScope,
  type RecoveryStream,
} from '@/services/recovery/formats/pack';
import type { Cell, Collection, Journal } from '../journal';
import type { AttendanceOutbox, OutboxRow } from '../outbox';
import { keyOf, ownerOf, type RecoveryPacks } from './packs';

type Change = Omit<RecoveryPackRecord, 'sequence'>;

/** The reason's code and words travel under other names; positions and photos stay on the phone. */
export function exportedPayload({ payload, idempotencyKey }: OutboxRow): string {
  // The names pulled out here are missing from kept, which is what holds them back. JSON.stringify
  // leaves out undefined values, so sourceContract appears only for an interruption.
  const { reasonCode, reasonMessage, latitude: _, longitude: __, manualPhotoUri: ___, ...kept } = payload;
  const sourceContract = payload.action === 'session_interrupted' ? 'attendance_core_interruption_v1' : undefined;
  return JSON.stringify({ ...kept, idempotencyKey, triggerReason: reasonCode, notes: reasonMessage, sourceContract });
}

const changeOf = (changeKind: Change['changeKind'], record: RecoveryRow): Change => ({
  sourceTable: NATIVE_OUTBOX_TABLE,
  recordId: String(record.outbox_id),
  changeKind,
  record,
});

/** The core's own outbox, as each project's "native" chain: it holds the hours that the application has not seen yet. */
export class OwnRows {
  private readonly storedEpoch: Cell<string>;

  constructor(
    private readonly journal: Journal,
    private readonly outbox: AttendanceOutbox,
    private readonly packs: RecoveryPacks,
  ) {
    this.storedEpoch = journal.cell('recoveryEpoch', '');
    // The epoch is made once and kept in the journal. A new one would name another stream, and the
    // chains would have to begin again.
    if (!this.storedEpoch.get()) this.storedEpoch.set(randomUUID());
  }

  get epoch(): string {
    return this.storedEpoch.get();
  }

  streamOf(owner: RecoveryScope, projectId: string): RecoveryStream {
    return { ...ownerOf(owner), projectId, source: 'native', epoch: this.epoch };
  }

  projectsOf(owner: RecoveryScope): string[] {
    return this.rowsOf(owner).map(({ payload }) => String(payload.projectId));
  }

  hasUncopied(owner: RecoveryScope, projectId: string): boolean {
    // Asked as if the ledger were not staged, so a settled row already exported as pending does
    // not count; new rows and removed ones do.
    return this.changesOf(owner, projectId, false).length > 0;
  }

  /**
   * A row that is settled says so only once the ledger's side of it was staged. Until then the copy keeps it as pending,
   * else a restore from that point would find the hour in neither chain.
   */
  capture(owner: RecoveryScope, projectId: string, isLedgerStaged: boolean): void {
    const stream = this.streamOf(owner, projectId);
    const changes = this.changesOf(owner, projectId, isLedgerStaged);
    const exported = this.exportedOf(owner, projectId);
    this.journal.atomically(() => {
      // The barrier is sealed alone and before any row, because it must take sequence 1, which
      // every pack names as its completed baseline.
      if (!this.packs.chain(stream)) this.seal(stream, [barrierRecord(stream, 1)]);
      for (let from = 0; from < changes.length; from += MAX_PACK_RECORDS) {
        this.seal(stream, changes.slice(from, from + MAX_PACK_RECORDS));
      }
      // This must stay in the transaction with the packs: the next comparison starts from these
      // records and would otherwise repeat or miss changes.
      for (const { recordId, changeKind, record } of changes) {
        if (changeKind === 'upsert') exported.set(recordId, record);
        else exported.delete(recordId);
      }
    });
  }

  private seal(stream: RecoveryStream, changes: Change[]): void {
    // The cursor is read anew for each pack, so each one links to the pack sealed just before it.
    // After sequence 7, three changes become 8, 9 and 10, and the range runs from 8 to 10.
    const { afterSequence, previousPackId } = this.packs.cursor(stream);
    const records = changes.map((change, index) => ({ ...change, sequence: afterSequence + index + 1 }));
    const range = { fromSequence: afterSequence + 1, toSequence: afterSequence + records.length };
    this.packs.seal(
      JSON.stringify(buildPack(stream, { ...range, baselineCompleteSequence: 1, records }, previousPackId)),
    );
  }

  private changesOf(owner: RecoveryScope, projectId: string, isLedgerStaged: boolean): Change[] {
    const exported = this.exportedOf(owner, projectId);
    const rows = this.rowsOf(owner).filter(({ payload }) => payload.projectId === projectId);
    const upserts = rows.flatMap((row) => {
      const before = exported.get(row.outboxId)?.state;
      const isSettled = row.state === 'done' || row.state === 'failed';
      // A row that is done but was never exported goes out as 'pending' while the ledger is not
      // staged. Once it is, the state becomes 'done' and a second upsert follows. Only the state
      // is compared, so a row whose state is unchanged yields nothing.
      const state = isSettled && isLedgerStaged ? row.state : (before ?? 'pending');
      if (state === before) return [];
      return changeOf('upsert', {
        outbox_id: row.outboxId,
        company_id: owner.companyId,
        worker_id: owner.workerId,
        project_id: projectId,
        operation_id: row.operationId,
        payload_json: exportedPayload(row),
        state,
        created_at: row.createdAt,
      });
    });
    // A row that has left the outbox gets a tombstone carrying its last exported record.
    const gone = exported.all().filter((record) => !this.outbox.get(String(record.outbox_id)));
    return [...upserts, ...gone.map((record) => changeOf('tombstone', record))];
  }

  private rowsOf({ companyId, workerId }: RecoveryScope): OutboxRow[] {
    return this.outbox.all().filter((row) => row.companyId === companyId && row.workerId === workerId);
  }

  private exportedOf(owner: RecoveryScope, projectId: string): Collection<RecoveryRow> {
    // Each owner and project has a collection of its own, so tombstones for one project never
    // arise from another's rows.
    return this.journal.collection(`recoveryExportedRows:${keyOf(owner, projectId)}`);
  }
}
