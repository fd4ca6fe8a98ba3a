/*
 * Writes what the worker does on the phone to the store first, and only then tries to send it. A
 * recording passes a gate that checks the switch and asks for the session, compares the owner
 * where one is expected, awaits the store, and starts a send that it does not wait for. A wake is
 * different: it runs the coordinator's cycle, then drains the replies, and waits for both. Retries
 * put a dead-lettered item back in the queue and use the same unawaited send. The module holds one
 * configured host at a time.
 */
import { resolveBooleanEnvFlag } from '@/config/featureFlags';
import {
  MOBILE_AGENT_V1_ENABLED_BY_DEFAULT,
  type MobileAgentV1Store,
  type MobileAgentWorker,
  mobileAgentV1Store,
  type TaskCallOutcome,
} from '@/database/mobileAgentV1';
import { isSameOwner } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { computeMobileFieldActionPayloadHash, createMobileFieldOperationId } from '../fieldActionIdentity';
import { bindToTeam } from '../teamBinding';
import { MobileAgentSyncCoordinator } from './coordinator';
import { MobileAgentCommandExecutor } from './executor';
import type {
  FieldActionInput,
  MobileAgentRecordResult,
  MobileAgentV1HostOptions,
  MobileAgentWakeRequest,
  MobileAgentWakeResult,
  NotificationOpenedInput,
  NotRun,
  TaskEventInput,
  WorkerReplyInput,
} from './hostTypes';
import type { MobileAgentSession } from './transport';
import { MobileAgentWorkerReplyRuntime } from './workerReplies';

/**
 * An explicit false is an answer too: only a missing value falls through to the environment flag,
 * which is handed the default.
 */
export function resolveMobileAgentV1Enabled(value?: boolean): boolean {
  return value ?? resolveBooleanEnvFlag('MOBILE_AGENT_V1_ENABLED', MOBILE_AGENT_V1_ENABLED_BY_DEFAULT);
}

/**
 * Throws instead of returning a status, so the caller's promise rejects. It has to run before the
 * store write, or the item would be kept under the wrong worker. Without an expected owner nothing
 * is compared.
 */
function checkOwner(session: MobileAgentSession, expected: MobileAgentWorker | undefined, complaint: string): void {
  if (expected && !isSameOwner(session, expected)) throw new Error(complaint);
}

/** The one entry to the road between office and worker. It keeps nothing itself: all that lasts is in the store. */
export class MobileAgentV1Host {
  /** The build's switch; the server has one of its own. */
  readonly enabled: boolean;
  private readonly coordinator: MobileAgentSyncCoordinator;
  /**
   * Null when the options bring no reply drain. Replies are then refused, not stored, as nothing
   * here could deliver them.
   */
  private readonly replies: MobileAgentWorkerReplyRuntime | null;

  constructor(
    private readonly options: MobileAgentV1HostOptions,
    private readonly store: MobileAgentV1Store = mobileAgentV1Store,
  ) {
    const { transport, adapters, workerReplyDrain, commandOwner, receiptOwner, workerReplyOwner } = options;
    this.enabled = resolveMobileAgentV1Enabled(options.enabled);
    const executor = new MobileAgentCommandExecutor(store, adapters, { owner: commandOwner });
    this.coordinator = new MobileAgentSyncCoordinator(store, transport, executor, { receiptOwner });
    // The reply runtime would by default ask the store for the runtime state before each drain,
    // and this turns that off. The drains started by sendSoon are still preceded by that question;
    // the one in a wake is not.
    const ofReplies = { owner: workerReplyOwner, requireKnownRuntimeEnabled: false };
    this.replies = workerReplyDrain ? new MobileAgentWorkerReplyRuntime(workerReplyDrain, store, ofReplies) : null;
  }

  handleWake(_request?: MobileAgentWakeRequest): Promise<MobileAgentWakeResult> {
    return this.withSession<MobileAgentWakeResult>(async (session) => {
      // Comes before the replies, so a cycle that rejects ends the wake with the replies
      // undrained.
      const cycle = await this.coordinator.runCycle(session);
      const workerReplies = (await this.replies?.drain(session)) ?? { blocked: 'transport_unconfigured' };
      return { status: 'completed', details: { ...cycle, workerReplies } };
    });
  }

  recordTaskEvent({ expectedOwner, ...event }: TaskEventInput): Promise<MobileAgentRecordResult> {
    return this.withSession(async (scope) => {
      checkOwner(scope, expectedOwner, 'task_event_owner_changed');
      const id = await this.store.recordTaskWorkerEvent({ ...event, scope });
      // An event with a call limit is stored but not sent from here: endTaskEventCall starts the
      // send once the outcome is known. The test is for undefined, so a limit of 0 also holds it
      // back.
      if (event.callLimitMs === undefined) this.sendSoon(scope, () => this.coordinator.drainTaskEvents(scope));
      return { status: 'recorded', id };
    });
  }

  /**
   * Second half of a task event that was recorded with a call limit. The outcome must be stored
   * before the drain starts, since the drain gets only the scope and reads its events from the
   * store.
   */
  endTaskEventCall(eventId: string, outcome: TaskCallOutcome): Promise<MobileAgentRecordResult> {
    return this.withSession(async (scope) => {
      await this.store.endTaskEventCall(eventId, outcome);
      this.sendSoon(scope, () => this.coordinator.drainTaskEvents(scope));
      return { status: 'recorded', id: eventId };
    });
  }

  recordNotificationOpened({ expectedOwner, ...opened }: NotificationOpenedInput): Promise<MobileAgentRecordResult> {
    return this.withSession(async (scope) => {
      const complaint = 'notification_open_owner_changed';
      checkOwner(scope, expectedOwner, complaint);
      const generation = expectedOwner?.sessionGeneration;
      // Stricter than the owner check: the same worker under another session generation is refused
      // as well. Prepared under generation 4 and opened under 5, it throws. Only undefined skips
      // the comparison; an expected null is compared like a number.
      if (generation !== undefined && generation !== scope.sessionGeneration) throw new Error(complaint);
      await this.store.recordNotificationOpened({ ...opened, scope });
      this.sendSoon(scope, () => this.coordinator.drainNotificationOpenedEvents(scope));
      return { status: 'recorded', id: opened.messageId };
    });
  }

  recordWorkerReply(input: WorkerReplyInput): Promise<MobileAgentRecordResult> {
    const { clientMessageId, threadId, body, occurredAt: createdAt, replyToMessageId, team } = input;
    return this.withReplies(async (scope, replies) => {
      checkOwner(scope, input.expectedOwner, 'worker_reply_owner_changed');
      // Only a known false refuses the reply. While the state is still unknown the reply is
      // stored, but sendSoon does not send it, as it needs a true state.
      if ((await this.store.getRuntimeEnabledState(scope)) === false) return { status: 'disabled' };
      // A team takes precedence, and replyToMessageId is then left out of the context. bindToTeam
      // throws when thread and team do not match, which happens before anything is queued.
      const context = team ? bindToTeam(threadId, team) : { ...(replyToMessageId && { replyToMessageId }) };
      const { reply } = await replies.enqueue(scope, { clientMessageId, threadId, body, createdAt, context });
      this.sendSoon(scope, () => replies.drain(scope));
      return { status: 'recorded', id: reply.clientMessageId };
    });
  }

  recordFieldAction({ expectedOwner, ...input }: FieldActionInput): Promise<MobileAgentRecordResult> {
    return this.withSession(async (scope) => {
      checkOwner(scope, expectedOwner, 'field_action_owner_changed');
      // The order matters: the default operation id is made from occurredAt, which must have its
      // own default by then.
      const { occurredAt = officeTime.now(), operationId = createMobileFieldOperationId(occurredAt) } = input;
      // The resolved values come after the spread so that they replace missing ones in the input.
      // The hash covers the same occurredAt that is stored; hashing the bare input would leave out
      // a time filled in here. Without a key of its own, the action uses its operation id as
      // idempotency key.
      const { action } = await this.store.enqueueFieldAction({
        ...input,
        scope,
        occurredAt,
        handedInAt: officeTime.now(),
        operationId,
        idempotencyKey: input.idempotencyKey ?? operationId,
        payloadHash: await computeMobileFieldActionPayloadHash({ ...input, occurredAt }),
      });
      this.sendSoon(scope, () => this.coordinator.drainFieldActions(scope));
      return { status: 'recorded', id: action.operationId };
    });
  }

  /**
   * Completed says only that the store was asked. Whether a dead-lettered reply went back into the
   * queue is in requeued, and a send starts only if it did.
   */
  retryWorkerReply(clientMessageId: string): Promise<MobileAgentRecordResult> {
    return this.withReplies(async (scope, replies) => {
      const requeued = await this.store.requeueDeadLetterWorkerReply(scope, clientMessageId);
      if (requeued) this.sendSoon(scope, () => replies.drain(scope));
      return { status: 'completed', details: { requeued } };
    });
  }

  retryFieldAction(operationId: string): Promise<MobileAgentRecordResult> {
    return this.withSession(async (scope) => {
      const requeued = await this.store.requeueDeadLetterFieldAction(scope, operationId);
      if (requeued) this.sendSoon(scope, () => this.coordinator.drainFieldActions(scope));
      return { status: 'completed', details: { requeued } };
    });
  }

  /** Also in a build that has the agent switched off. */
  async publishCapabilities(): Promise<MobileAgentRecordResult> {
    // Asks for the session itself, because withSession would stop at the switch.
    const session = await this.options.getSession();
    if (!session) return { status: 'no_session' };
    return { status: 'completed', details: { published: await this.coordinator.publishCapabilities(session) } };
  }

  private async withSession<Result extends MobileAgentRecordResult | MobileAgentWakeResult>(
    run: (session: MobileAgentSession) => Promise<Result>,
  ): Promise<Result | NotRun> {
    // The switch comes first, so a build that is off does not even ask for a session.
    if (!this.enabled) return { status: 'disabled' };
    const session = await this.options.getSession();
    return session ? run(session) : { status: 'no_session' };
  }

  private async withReplies(
    run: (session: MobileAgentSession, replies: MobileAgentWorkerReplyRuntime) => Promise<MobileAgentRecordResult>,
  ): Promise<MobileAgentRecordResult> {
    const { replies } = this;
    // With no drain configured, a build that is off still answers "disabled", the more basic
    // reason. With one, withSession makes that check.
    if (!replies) return { status: this.enabled ? 'unconfigured' : 'disabled' };
    return this.withSession((session) => run(session, replies));
  }

  /** The item is stored, and its caller is told so whatever happens here: the next wake sends what is left. */
  private sendSoon(scope: MobileAgentSession, drain: () => Promise<unknown>): void {
    // Deliberately not awaited. The catch covers both the state lookup and the drain, so a failed
    // send does not become an unhandled rejection. An unknown state counts as not enabled.
    this.store
      .getRuntimeEnabledState(scope)
      .then((isEnabled) => isEnabled && drain())
      .catch(() => undefined);
  }
}

let configured: MobileAgentV1Host | null = null;

/**
 * A second call replaces the host; code that kept the earlier one goes on using that.
 */
export function configureMobileAgentV1(options: MobileAgentV1HostOptions): MobileAgentV1Host {
  configured = new MobileAgentV1Host(options);
  return configured;
}

/**
 * Null until configured, so callers should ask at the time of use and not keep an early answer.
 */
export const getMobileAgentV1Host = () => configured;
