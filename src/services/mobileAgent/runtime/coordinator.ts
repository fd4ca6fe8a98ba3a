/*
 * Runs one sync cycle between the phone's store and the backend. It pulls a page and stores it,
 * lets the executor run due commands, then sends each outbox through the batch helpers. A page
 * that was stored brings the negotiation and runtime state that govern the rest of the cycle;
 * after a failed pull, the state stored earlier does. All drains claim and settle rows under one
 * owner name. A failed pull or drain becomes an entry in the cycle's result, while a rejection by
 * the executor or by the first store reads rejects the cycle itself.
 */
import { type MobileAgentV1Store, MOBILE_AGENT_V1_CAPABILITY_MANIFEST as manifest } from '@/database/mobileAgentV1';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { officeTime } from '@/utils/time';
import { randomDigits } from '../ids';
import { type BatchOutcome, sendBatch } from './batches';
import {
  type DrainCounts,
  type MobileAgentCycleResult,
  type PullCounts,
  reported,
  type SkippedDrain,
} from './cycleResult';
import { type MobileAgentCommandExecutor, NOTHING_EXECUTED } from './executor';
import { sendFieldActionBatch } from './fieldActionBatch';
import type { MobileAgentSession, MobileAgentTransport } from './transport';

const PULL_LIMIT = 50;
/**
 * Also a signal in drainFieldActions: a claim of exactly this many rows means that more may be
 * waiting.
 */
const BATCH_SIZE = 50;

export const PHONE_OFFLINE = 'mobile_agent_offline';

function countsOrFailure({ sent, deadLetter: deadLettered, problem }: BatchOutcome): DrainCounts {
  // A problem becomes a rejection even when some rows were sent. The dead-letter count travels on
  // the error as deadLettered; the sent count is dropped, though those rows stay settled in the
  // store.
  if (problem !== null) throw Object.assign(new Error(problem), { deadLettered });
  return { sent, deadLettered };
}

/** One exchange with the backend: a page in, the due commands run, and one batch of each outbox out. */
export class MobileAgentSyncCoordinator {
  private readonly owner: string;

  constructor(
    private readonly store: MobileAgentV1Store,
    private readonly transport: MobileAgentTransport,
    private readonly executor: MobileAgentCommandExecutor,
    options: { receiptOwner?: string } = {},
  ) {
    // The random digits make it unlikely that two coordinators settle rows under the same name. A
    // caller that passes receiptOwner has to see to that itself.
    this.owner = options.receiptOwner ?? `mobile_agent_receipts_${randomDigits()}`;
  }

  async runCycle(session: MobileAgentSession): Promise<MobileAgentCycleResult> {
    // Read before the pull, for use when it fails: offline, commands that are already stored still
    // run if the last known state allows it.
    const stored = {
      negotiation: await this.store.getNegotiationState(session),
      runtimeEnabled: await this.store.getRuntimeEnabledState(session),
    };
    const pull = await reported(this.pullAndPersist(session));
    // The state of a page just stored wins, so a pause holds commands back in the same cycle that
    // brings it.
    const { negotiation, runtimeEnabled } = pull.status === 'ok' ? pull : stored;
    // Only a plain false counts as switched off. A state that is not known yet also holds back
    // commands and events, but under a reason of its own.
    const notRunning = runtimeEnabled ? null : runtimeEnabled === false ? 'runtime_disabled' : 'runtime_unknown';
    const blocked = notRunning ?? (negotiation.status === 'ready' ? null : negotiation.status);
    // Whatever keeps the negotiation from being ready is summed up here as
    // 'negotiation_not_ready'; the exact status is found in execution.blockedByNegotiation.
    const skipped: SkippedDrain = { status: 'skipped', reason: notRunning ?? 'negotiation_not_ready' };
    // The awaits in this literal run from top to bottom, so no two steps overlap, and receipts
    // stored by the steps above can leave in the same cycle. Receipts and field actions are tried
    // even when blocked; only commands and the two event outboxes wait.
    return {
      pull,
      execution: blocked ? { ...NOTHING_EXECUTED, blockedByNegotiation: blocked } : await this.executor.drain(session),
      commandReceipts: await reported(this.drainCommandReceipts(session)),
      fieldActions: await reported(this.drainFieldActions(session)),
      taskEvents: blocked ? skipped : await reported(this.drainTaskEvents(session)),
      notificationEvents: blocked ? skipped : await reported(this.drainNotificationOpenedEvents(session)),
    };
  }

  async pullAndPersist(session: MobileAgentSession): Promise<PullCounts> {
    const { store } = this;
    // Fails before a cursor is read or the transport is called, and runCycle then falls back on
    // the stored state.
    if (!(await phoneIsOnline())) throw new Error(PHONE_OFFLINE);
    const [cursor, subjectCursor] = await Promise.all([
      store.getPullCursor(session),
      store.getFieldSubjectPullCursor(session),
    ]);
    const page = await this.transport.pullCommands({
      session,
      protocolVersion: manifest.protocolVersion,
      supportedCommandTypes: manifest.commands.map(({ commandType }) => commandType),
      fieldSubjectProtocolVersion: manifest.fieldSubjects.protocolVersion,
      cursor,
      subjectCursor,
      limit: PULL_LIMIT,
    });
    // scope follows the spread, so this session counts whatever the page holds under that name.
    // fromCursor is the cursor that the page was asked with, not one read again after the call.
    const stored = await store.persistPulledPage({ ...page, scope: session, fromCursor: cursor });
    return {
      inserted: stored.insertedCommands,
      duplicates: stored.duplicateCommands,
      cancellations: stored.insertedCancellations,
      negotiation: stored.negotiation,
      runtimeEnabled: stored.runtimeEnabled,
      subjectSyncAvailable: Boolean(page.subjectSync),
      subjectHasMore: page.subjectSync?.hasMore ?? null,
      appliedSubjects: stored.appliedSubjectSnapshots,
      staleSubjects: stored.staleSubjectSnapshots,
    };
  }

  /** False with a transport that cannot publish. */
  async publishCapabilities(session: MobileAgentSession): Promise<boolean> {
    if (!this.transport.publishCapabilities) return false;
    await this.transport.publishCapabilities({ session, manifest });
    // Written only once the transport has resolved: a publish that fails leaves the earlier time
    // in place.
    await this.store.setMeta('capabilities_last_published_at', String(officeTime.now()));
    return true;
  }

  /**
   * Of three receipts, say the answer accepts one, rejects one and leaves one out. The first is
   * marked done, the second fails with the server's own rejection, and the third fails as
   * receipt_protocol_error and may be retried.
   */
  drainCommandReceipts(session: MobileAgentSession): Promise<DrainCounts> {
    const { store, transport, owner } = this;
    return sendBatch({
      id: 'receiptId',
      owner,
      claim: () => store.claimReceipts(this.claimFor(session)),
      async send(receipts) {
        const { acceptedReceiptIds, rejected } = await transport.sendCommandReceipts({ session, receipts });
        return { accepted: acceptedReceiptIds, rejected };
      },
      markDone: (receiptId) => store.markReceiptDone(receiptId, owner),
      // The report carries the owner as well, so the store gets the same name that claimed the
      // row.
      markFailed: (receiptId, report) => store.markReceiptFailed({ receiptId, ...report }),
      transportFailureCode: 'receipt_transport_failure',
      unacknowledged: { code: 'receipt_protocol_error', message: 'Server did not acknowledge the claimed receipt' },
    }).then(countsOrFailure);
  }

  /**
   * Takes the path of the command receipts, with eventId as the key. The check for a blocked cycle
   * is in runCycle, not here, so a direct caller sends events regardless.
   */
  drainTaskEvents(session: MobileAgentSession): Promise<DrainCounts> {
    const { store, transport, owner } = this;
    return sendBatch({
      id: 'eventId',
      owner,
      claim: () => store.claimTaskEvents(this.claimFor(session)),
      async send(events) {
        const { acceptedEventIds, rejected } = await transport.sendTaskEvents({ session, events });
        return { accepted: acceptedEventIds, rejected };
      },
      markDone: (eventId) => store.markTaskEventDone(eventId, owner),
      markFailed: (eventId, report) => store.markTaskEventFailed({ eventId, ...report }),
      transportFailureCode: 'event_transport_failure',
      unacknowledged: { code: 'event_protocol_error', message: 'Server did not acknowledge the task event' },
    }).then(countsOrFailure);
  }

  drainNotificationOpenedEvents(session: MobileAgentSession): Promise<DrainCounts> {
    const { store, transport, owner } = this;
    return sendBatch({
      id: 'eventId',
      owner,
      claim: () => store.claimNotificationOpenedEvents(this.claimFor(session)),
      async send(events) {
        const { acceptedEventIds, rejected } = await transport.sendNotificationOpenedEvents({ session, events });
        return { accepted: acceptedEventIds, rejected };
      },
      markDone: (eventId) => store.markNotificationOpenedEventDone(eventId, owner),
      markFailed: (eventId, report) => store.markNotificationOpenedEventFailed({ eventId, ...report }),
      transportFailureCode: 'event_transport_failure',
      unacknowledged: { code: 'event_protocol_error', message: 'Server did not acknowledge the notification event' },
    }).then(countsOrFailure);
  }

  /**
   * Sends one batch, and a second if the first had room left and settled something. With 3
   * claimed, 2 sent and 1 dead-lettered, a second claim follows and the counts are added. With 50
   * claimed, or none settled, the rest waits for the next cycle.
   */
  async drainFieldActions(session: MobileAgentSession): Promise<DrainCounts> {
    const send = () =>
      sendFieldActionBatch(this.store, this.claimFor(session), (actions) =>
        this.transport.sendFieldActions({ session, actions }),
      );
    const first = await send();
    // Throws if the first batch had a problem, so no second one follows it.
    const { sent, deadLettered } = countsOrFailure(first);
    // What is left behind a batch with room for more had waited for it: a report does until its task's ticks are settled.
    if (first.claimed === BATCH_SIZE || sent + deadLettered === 0) return { sent, deadLettered };
    const next = countsOrFailure(await send());
    return { sent: sent + next.sent, deadLettered: deadLettered + next.deadLettered };
  }

  private claimFor(scope: MobileAgentSession) {
    return { scope, owner: this.owner, limit: BATCH_SIZE };
  }
}
