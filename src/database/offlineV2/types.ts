/*
 * Gives the shapes in which attendance records are handed around: a visit as session and time
 * entry, the outbox row with its event, and the records kept about operations, claims, repair runs
 * and violations. `sessionId` and `entryId` tie an outbox row to its visit, and `operationId`
 * recurs in entries, outbox rows, dead letters, journal rows and violations. Types vanish at run
 * time, so nothing here checks a row that comes from SQLite.
 */
import type { OutboxState } from './schema/states';

export type { OutboxState };

export type AttendanceEventType = 'checkin_create' | 'checkout_update' | 'session_interrupted';

/**
 * Not the same words as `EntryOperationalState`, which has no counterpart to `needs_review`; the
 * two cannot be compared directly.
 */
export type SessionStatus = 'active_local' | 'closed_local' | 'interrupted_local' | 'needs_review';

export type EntryOperationalState = 'active' | 'closed' | 'interrupted';

/** The work-site context of an attendance record, as the native runtime reported it. */
export interface AttendanceRuntimeContext {
  /**
   * These fields may be null but not left out, so whoever builds a context has to say explicitly
   * that a value is unknown.
   */
  runtimeCandidateKey: string | null;
  runtimeSiteName: string | null;
  candidateId: string | null;
  candidateRole: string | null;
  automationLifecycleKind: string | null;
  boundaryPhase: string | null;
}

export interface AttendanceSessionRow extends AttendanceRuntimeContext {
  sessionId: string;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTs: number;
  checkOutTs: number | null;
  status: SessionStatus;
  createdAt: number;
  updatedAt: number;
}

export interface TimeEntryRowV2 {
  entryId: string;
  sessionId: string;
  serverEntryId: string | null;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  /** Romania day of the check-in. */
  dateKey: string;
  /**
   * Epoch milliseconds by the clock that recorded the arrival. Visits recorded by different clocks
   * are comparable only after conversion to office time, as `latestByOffice` does.
   */
  checkInTs: number;
  /**
   * By the same clock as `checkInTs`, so that the difference is the length of the visit:
   * 28,800,000 ms are 8 hours.
   */
  checkOutTs: number | null;
  hoursWorked: number | null;
  /** Null on entries older than interruptions; they count as active while they have no check-out. */
  operationalState: EntryOperationalState | null;
  interruptedAt: number | null;
  interruptionReason: string | null;
  /**
   * An interruption has its own operation id and key, apart from the entry's `operationId` and
   * `idempotencyKey`.
   */
  interruptionOperationId: string | null;
  interruptionIdempotencyKey: string | null;
  /** Grows at check-out and at interruption; an interruption applies only to the revision its caller read. */
  localRevision: number;
  /**
   * Overlaps with `syncState` but is a separate field: `pending_review` exists only here, while
   * `processing`, `failed` and `resolved_by_review` exist only there.
   */
  status: 'pending' | 'synced' | 'pending_review';
  operationId: string;
  idempotencyKey: string;
  fallbackStep: string;
  /**
   * A number because SQLite has no boolean type; comparing it with `true` by `===` never matches.
   */
  needsReview: number;
  syncState: 'pending' | 'processing' | 'synced' | 'failed' | 'resolved_by_review';
  createdAt: number;
  updatedAt: number;
}

export interface OutboxRowV2 {
  outboxId: string;
  operationId: string;
  idempotencyKey: string;
  companyId: string;
  workerId: string;
  projectId: string;
  entryId: string;
  sessionId: string;
  /**
   * Null means no known generation. `toSessionGeneration` accepts positive whole numbers and cuts
   * off fractions: '3' gives 3, 0 gives null.
   */
  sessionGeneration: number | null;
  eventType: AttendanceEventType;
  payloadJson: string;
  /**
   * `readWaitingAttendance` counts a row as unsent only while this is one of
   * `OUTBOX_STATES.active`.
   */
  state: OutboxState;
  retryCount: number;
  nextRetryAt: number | null;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
  serverReceiptStatus: string | null;
  serverReceiptId: string | null;
  serverReceiptAt: number | null;
  /**
   * Belongs to the server's receipt and is kept apart from `lastErrorCode`.
   */
  serverReceiptErrorCode: string | null;
  payloadHash: string | null;
  reviewResolutionJson: string | null;
  createdAt: number;
  /** Also the row's version: moves that act on a row read earlier compare it. */
  updatedAt: number;
}

/**
 * Holds its own payload and reason beside the outbox id, so it can be read without the outbox row.
 */
export interface DeadLetterRowV2 {
  deadLetterId: string;
  operationId: string;
  outboxId: string;
  reasonCode: string;
  reasonMessage: string | null;
  payloadJson: string;
  createdAt: number;
  replayCount: number;
  lastReplayAt: number | null;
}

export interface OperationJournalRow {
  operationId: string;
  aggregateType: 'session' | 'time_entry' | 'outbox';
  /**
   * Which kind of id this is depends on `aggregateType`; it means nothing without it.
   */
  aggregateId: string;
  stage: string;
  outcome: 'success' | 'failure' | 'info';
  errorCode: string | null;
  metadataJson: string | null;
  createdAt: number;
}

export interface NativeCheckoutClaimRow {
  claimKey: string;
  nativeTransitionId: string | null;
  nativeOutboxId: string | null;
  companyId: string;
  workerId: string;
  projectId: string;
  entryId: string | null;
  sessionId: string | null;
  claimOwner: string;
  /**
   * A plain string, as `claimOwner` is, so the compiler does not catch a misspelt state.
   */
  claimState: string;
  claimedAt: number;
  updatedAt: number;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
  lastResolutionKind: string | null;
}

export interface AuthorityConvergenceRunRow {
  runId: string;
  companyId: string;
  workerId: string;
  targetFingerprint: string;
  repairMode: string;
  leaseOwner: string;
  status: 'active' | 'completed' | 'abandoned';
  trigger: string;
  startedAt: number;
  heartbeatAt: number;
  /**
   * Nullable because a run that is still active has no end yet.
   */
  finishedAt: number | null;
  outcome: string | null;
  errorCode: string | null;
}

export interface PolicyViolationRow {
  violationId: string;
  companyId: string;
  operationId: string;
  workerId: string;
  projectId: string | null;
  /**
   * A violation need not concern a visit or a project, but it always names its operation.
   */
  entryId: string | null;
  sessionId: string | null;
  source: string;
  alertType: string;
  severity: string;
  title: string;
  message: string;
  isBlocking: 0 | 1;
  complianceMode: string | null;
  metadataJson: string | null;
  createdAt: number;
  updatedAt: number;
}

/** The ids of the rows that a local attendance commit wrote. */
export interface LocalCommitResult {
  /**
   * Together with `entryId`, this names the visit that a later check-out closes.
   */
  sessionId: string;
  entryId: string;
  outboxId: string;
}
