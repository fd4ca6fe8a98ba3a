/*
 * Keeps recorded attendance operations in a journal collection until the application settles them.
 * A row enters through add or restore, is lent to one owner by claim, and is settled or put back
 * for a later attempt by acknowledge, which compares the token that claim gave out. Changes
 * replace the whole row through rows.set and do not edit it in place. Waiting times are enforced
 * on the elapsed clock, while the timestamps in a row come from the wall clock.
 */
import { randomUUID } from 'node:crypto';
import type {
  NativeAttendanceOutboxRow,
  NativeOutboxAck,
  NativeOutboxAckAnswer,
  NativeOutboxClaim,
  NativeOutboxClaimRequest,
} from '@/platform/attendanceCore/attendanceCore.types';
import type { Collection, Journal } from './journal';
import type { Surroundings } from './surroundings';

const CLAIM_LASTS_MS = 60_000;
const LONGEST_RETRY_DELAY_MS = 86_400_000;
const STALLED_AFTER_RETRIES = 12;
/**
 * Thirty days in milliseconds, counted from the row's last update.
 */
const SETTLED_ROWS_KEPT_MS = 2_592_000_000;

/** A deadline that the worker's clock cannot move; it is over once the phone was switched off and on. */
interface Deadline {
  /**
   * Comparable only within the same boot, because the elapsed clock starts again from zero when
   * the phone restarts.
   */
  elapsedMs: number;
  bootCount: number;
}

/**
 * The retry time is held twice: nextRetryAt is the wall-clock value that the application sees, and
 * retryAfter is the one that decides whether the row may be claimed.
 */
export interface OutboxRow extends NativeAttendanceOutboxRow {
  state: 'pending' | 'retrying' | 'done' | 'failed';
  createdAt: number;
  retryCount: number;
  /**
   * An expired claim may still stand here; whether it counts is decided by comparing its deadline,
   * not by its presence.
   */
  claim: { token: string; owner: string; until: Deadline } | null;
  retryAfter: Deadline | null;
}

/** Every transition that the core has recorded, until the application has taken it over. */
export class AttendanceOutbox {
  private readonly rows: Collection<OutboxRow>;

  constructor(
    private readonly surroundings: Surroundings,
    private readonly journal: Journal,
  ) {
    this.rows = journal.collection('attendanceOutbox');
  }

  add(
    row: Pick<NativeAttendanceOutboxRow, 'operationId' | 'companyId' | 'workerId' | 'sessionGeneration'>,
    payload: Record<string, unknown>,
  ): OutboxRow {
    const now = this.wallClock();
    // The idempotency key depends on the operation alone, while the outbox id is random, so the
    // same operation yields the same key every time.
    const added: OutboxRow = {
      outboxId: `native-outbox-${randomUUID()}`,
      ...row,
      idempotencyKey: `attendance_core_${row.operationId}`,
      state: 'pending',
      createdAt: now,
      updatedAt: now,
      retryCount: 0,
      nextRetryAt: null,
      payload,
      claim: null,
      retryAfter: null,
    };
    this.rows.set(added.outboxId, added);
    return added;
  }

  /** Rows of a backup; those that the core already knows stay as they are. */
  restore(rows: NativeAttendanceOutboxRow[]): { restoredRows: number; skippedRows: number } {
    // Includes done and failed rows, so a backup cannot revive an operation that was settled here.
    const known = new Set(this.rows.all().map(({ operationId }) => operationId));
    // Of five rows, one already known and one without a payload, three are restored and two are
    // reported as skipped.
    const missing = rows.filter(
      (row) => row?.outboxId && row.operationId && row.payload && !known.has(row.operationId),
    );
    for (const row of missing) {
      // Whatever state the backup gives, the row starts over as pending, with no retries, claim or
      // waiting time.
      this.rows.set(row.outboxId, {
        ...row,
        state: 'pending',
        createdAt: row.createdAt ?? this.wallClock(),
        retryCount: 0,
        nextRetryAt: null,
        claim: null,
        retryAfter: null,
      });
    }
    return { restoredRows: missing.length, skippedRows: rows.length - missing.length };
  }

  all(): OutboxRow[] {
    return this.rows.all();
  }

  unresolved(workerId?: string | null): OutboxRow[] {
    return this.rows
      .all()
      .filter(({ state }) => state === 'pending' || state === 'retrying')
      .filter((row) => !workerId || row.workerId === workerId);
  }

  /**
   * Rows under a running claim are still listed; claim itself turns a second owner away.
   */
  pending(): OutboxRow[] {
    return this.unresolved().filter(({ retryAfter }) => !this.isAhead(retryAfter));
  }

  get(outboxId: string): OutboxRow | undefined {
    return this.rows.get(outboxId);
  }

  find(operationId: string): OutboxRow | undefined {
    return this.rows.all().find((row) => row.operationId === operationId);
  }

  /** Whoever holds the claim is the only one who may take the row over, until the claim expires. */
  claim({ outboxId, claimOwner }: NativeOutboxClaimRequest): NativeOutboxClaim {
    const row = this.rows.get(outboxId);
    if (!row) return { claimed: false, reason: 'outbox_missing' };
    if (row.state === 'done' || row.state === 'failed') return { claimed: false, reason: 'outbox_not_claimable' };
    // An expired claim falls through and is overwritten with a new token, after which an
    // acknowledgement with the old token is refused.
    if (row.claim && this.isAhead(row.claim.until)) return { claimed: false, reason: 'outbox_already_claimed' };
    if (this.isAhead(row.retryAfter)) return { claimed: false, reason: 'retry_not_ready' };

    const token = randomUUID();
    const claimedAt = this.wallClock();
    this.rows.set(outboxId, {
      ...row,
      claim: { token, owner: claimOwner, until: this.in(CLAIM_LASTS_MS) },
      updatedAt: claimedAt,
    });
    // The expiry is given in wall-clock time for the caller's information; the deadline stored in
    // the row is what is enforced.
    return { claimed: true, claimOwner, claimToken: token, claimedAt, claimExpiresAt: claimedAt + CLAIM_LASTS_MS };
  }

  /** A process that has ended can no longer settle what it claimed. */
  releaseClaims(): void {
    this.journal.atomically(() => {
      for (const row of this.unresolved()) if (row.claim) this.rows.set(row.outboxId, { ...row, claim: null });
    });
  }

  /** Offers at once what waits for its next attempt. */
  retryNow(): void {
    this.journal.atomically(() => {
      for (const row of this.unresolved()) {
        // The retry count stays, so a row that was stalled is still reported as stalled after
        // being offered again.
        if (row.retryAfter) this.rows.set(row.outboxId, { ...row, retryAfter: null, nextRetryAt: null });
      }
    });
  }

  acknowledge(ack: NativeOutboxAck): NativeOutboxAckAnswer {
    const row = this.rows.get(ack.outboxId);
    if (!row) return { acked: false, reason: 'native_outbox_missing' };
    if (row.state === 'done') return { acked: false, reason: 'outbox_already_absent' };
    // A claimed row needs its exact token; an unclaimed row matches an acknowledgement without
    // one, since both sides are then undefined. Expiry is not checked, so a late holder can still
    // settle the row if nobody has claimed it since.
    if (row.claim?.token !== (ack.claimToken ?? undefined)) return { acked: false, reason: 'native_ack_not_applied' };

    const now = this.wallClock();
    const settled: OutboxRow = { ...row, claim: null, updatedAt: now, nextRetryAt: null, retryAfter: null };
    if (ack.status === 'retrying') {
      // Turns the requested wall-clock time into a duration. With now at 1,000,000 and nextRetryAt
      // at 1,090,000 the delay is 90,000; a past or absent time gives 0, and anything beyond a day
      // is cut to a day.
      const delay = Math.min(Math.max((ack.nextRetryAt ?? now) - now, 0), LONGEST_RETRY_DELAY_MS);
      this.rows.set(row.outboxId, {
        ...settled,
        state: 'retrying',
        retryCount: row.retryCount + 1,
        nextRetryAt: ack.nextRetryAt ?? null,
        retryAfter: this.in(delay),
      });
    } else {
      this.rows.set(row.outboxId, { ...settled, state: ack.status });
    }
    return { acked: true };
  }

  materializationState(row: OutboxRow): 'pending' | 'stalled' | 'done' | 'failed_terminal' {
    if (row.state === 'done') return 'done';
    if (row.state === 'failed') return 'failed_terminal';
    // Stalled is only a label from the twelfth retry on; the row can still be claimed and settled.
    return row.retryCount >= STALLED_AFTER_RETRIES ? 'stalled' : 'pending';
  }

  /** As the application sees a row. */
  publish({ claim: _claim, retryAfter: _retryAfter, ...row }: OutboxRow): NativeAttendanceOutboxRow {
    return row;
  }

  dropOldRows(): void {
    const oldest = this.wallClock() - SETTLED_ROWS_KEPT_MS;
    for (const row of this.rows.all()) {
      // Failed rows are kept at any age. A done row without updatedAt counts as older than the
      // limit and is removed.
      if (row.state === 'done' && (row.updatedAt ?? 0) < oldest) this.rows.delete(row.outboxId);
    }
  }

  private in(delayMs: number): Deadline {
    const { clock, bootCount } = this.surroundings;
    return { elapsedMs: clock.elapsedRealtime() + delayMs, bootCount: bootCount() };
  }

  private isAhead(deadline: Deadline | null): boolean {
    const { clock, bootCount } = this.surroundings;
    // A deadline from another boot is over even if its number is larger than the present reading,
    // and one that equals the reading is over too.
    return deadline !== null && deadline.bootCount === bootCount() && deadline.elapsedMs > clock.elapsedRealtime();
  }

  private wallClock(): number {
    return Math.round(this.surroundings.clock.wallClock());
  }
}
