/*
 * Gathers the operations of the store's modules into one object tied to one database. Each module
 * function takes the connection source as its first argument; the class fills that in and exposes
 * the rest of the signature unchanged. The object keeps no state besides the source, so rules,
 * checks and transactions stay with the modules. Small key and value entries are the exception,
 * read and written by two methods of the class itself.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { mobileAgentV1SqliteClient } from '../client';
import { readMeta, writeMeta } from '../meta';
import * as cancellations from './cancellations';
import { assertNonEmpty } from './checks';
import * as commands from './commands';
import { type ConnectionSource, takeTurn } from './context';
import * as documents from './documents';
import * as events from './events';
import * as fieldActions from './fieldActions';
import * as health from './health';
import * as inbox from './inbox';
import * as mediaCache from './mediaCache';
import * as mediaManifests from './mediaManifests';
import * as pull from './pull';
import * as receipts from './receipts';
import * as replies from './replies';
import * as snapshots from './snapshots';
import * as taskTransitions from './taskTransitions';

/**
 * The shape a module function must have to be bound: the source first, then any arguments. Answer
 * is left open, so it need not be a promise.
 */
type Operation<Args extends unknown[], Answer> = (source: ConnectionSource, ...args: Args) => Answer;

/**
 * The one object through which the application reads and writes what travels between office and worker. Each line
 * names an operation; the module it comes from holds its family.
 */
export class MobileAgentV1Store {
  /**
   * Another source may be passed in, and the whole store then works on that database. Building the
   * object opens nothing, because the source is merely kept until an operation asks it for a
   * connection.
   */
  constructor(private readonly database: ConnectionSource = mobileAgentV1SqliteClient) {}

  /**
   * For callers that need the connection itself, for instance to run functions that take an open
   * one, as markInboxItemSeen does.
   */
  db(): Promise<SqliteConnection> {
    return this.database.getDb();
  }

  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    // The source is read when the operation is called, not when it is bound, so the field
    // initializers below do not depend on the constructor having set it first. As an arrow
    // function it also keeps its object: a bound operation can be handed on as a plain callback
    // without losing the database. The argument types are carried over as a tuple, so defaults
    // such as the limit of listInbox stay optional.
    return (...args) => operation(this.database, ...args);
  }

  /**
   * Passed on as it is, without bind, so its first argument is the caller's own and no connection
   * source is slipped in.
   */
  readonly subscribeTaskTransitions = taskTransitions.subscribeTaskTransitions;
  readonly listPendingTaskTransitions = this.bind(taskTransitions.listPendingTaskTransitions);

  readonly getDocumentConfirmation = this.bind(documents.getDocumentConfirmation);
  readonly saveDocumentConfirmation = this.bind(documents.saveDocumentConfirmation);
  readonly completeDocumentConfirmation = this.bind(documents.completeDocumentConfirmation);
  readonly getDocumentPdfCache = this.bind(documents.getDocumentPdfCache);
  readonly putDocumentPdfCache = this.bind(documents.putDocumentPdfCache);

  readonly getPullCursor = this.bind(pull.getPullCursor);
  readonly getFieldSubjectPullCursor = this.bind(pull.getFieldSubjectPullCursor);
  readonly hasFieldSubjectsLeft = this.bind(pull.hasFieldSubjectsLeft);
  readonly getNegotiationState = this.bind(pull.getNegotiationState);
  readonly getRuntimeEnabledState = this.bind(pull.getRuntimeEnabledState);
  readonly persistPulledPage = this.bind(pull.persistPulledPage);

  readonly claimNextCommand = this.bind(commands.claimNextCommand);
  readonly markCommandSucceeded = this.bind(commands.markCommandSucceeded);
  readonly markCommandIgnored = this.bind(commands.markCommandIgnored);
  readonly completeCommand = this.bind(commands.completeCommand);
  readonly markCommandFailed = this.bind(commands.markCommandFailed);
  readonly getCommand = this.bind(commands.getCommand);
  readonly getCancellation = this.bind(cancellations.getCancellation);
  /**
   * Two other inbox functions, markInboxItemSeen and findLatestCommandOfTask, are not offered
   * here: they take an open connection instead of a source, so that they can run inside a caller's
   * transaction.
   */
  readonly upsertInboxFromCommand = this.bind(inbox.upsertInboxFromCommand);
  readonly getInboxItem = this.bind(inbox.getInboxItem);
  readonly listInbox = this.bind(inbox.listInbox);

  readonly recordTaskWorkerEvent = this.bind(events.recordTaskWorkerEvent);
  readonly endTaskEventCall = this.bind(events.endTaskEventCall);
  readonly recordNotificationOpened = this.bind(events.recordNotificationOpened);
  readonly claimTaskEvents = this.bind(events.claimTaskEvents);
  readonly claimNotificationOpenedEvents = this.bind(events.claimNotificationOpenedEvents);
  readonly markTaskEventDone = this.bind(events.markTaskEventDone);
  readonly markNotificationOpenedEventDone = this.bind(events.markNotificationOpenedEventDone);
  readonly markTaskEventFailed = this.bind(events.markTaskEventFailed);
  readonly markNotificationOpenedEventFailed = this.bind(events.markNotificationOpenedEventFailed);
  readonly listTaskEvents = this.bind(events.listTaskEvents);
  readonly listNotificationOpenedEvents = this.bind(events.listNotificationOpenedEvents);

  readonly enqueueWorkerReply = this.bind(replies.enqueueWorkerReply);
  readonly claimWorkerReplies = this.bind(replies.claimWorkerReplies);
  readonly markWorkerReplyDone = this.bind(replies.markWorkerReplyDone);
  readonly markWorkerReplyFailed = this.bind(replies.markWorkerReplyFailed);
  readonly requeueDeadLetterWorkerReply = this.bind(replies.requeueDeadLetterWorkerReply);
  readonly getWorkerReply = this.bind(replies.getWorkerReply);
  readonly listWorkerReplies = this.bind(replies.listWorkerReplies);

  /**
   * The usual path is to enqueue, claim, and then report the outcome of each claimed action with
   * applyFieldActionReceipt or markFieldActionFailed. The receipt call must name an owner that is
   * not empty. The requeue and give-up operations deal with actions that have stopped.
   */
  readonly enqueueFieldAction = this.bind(fieldActions.enqueueFieldAction);
  readonly giveUpRefusedFieldAction = this.bind(fieldActions.giveUpRefusedFieldAction);
  readonly claimFieldActions = this.bind(fieldActions.claimFieldActions);
  readonly applyFieldActionReceipt = this.bind(fieldActions.applyFieldActionReceipt);
  readonly markFieldActionFailed = this.bind(fieldActions.markFieldActionFailed);
  readonly requeueDeadLetterFieldAction = this.bind(fieldActions.requeueDeadLetterFieldAction);
  /**
   * From here on the field action operations only read. The list of stopped actions has no default
   * for its second argument: the caller must say how many of the newest actions still protect an
   * item the office does not lack.
   */
  readonly getFieldAction = this.bind(fieldActions.getFieldAction);
  readonly getLatestTaskStepsAction = this.bind(fieldActions.getLatestTaskStepsAction);
  readonly listFieldActions = this.bind(fieldActions.listFieldActions);
  readonly listUndeliveredFieldActions = this.bind(fieldActions.listUndeliveredFieldActions);
  readonly listStoppedFieldActions = this.bind(fieldActions.listStoppedFieldActions);

  readonly getConversationMediaCache = this.bind(mediaCache.getConversationMediaCache);
  readonly putConversationMediaCache = this.bind(mediaCache.putConversationMediaCache);
  readonly touchConversationMediaCache = this.bind(mediaCache.touchConversationMediaCache);
  readonly deleteConversationMediaCache = this.bind(mediaCache.deleteConversationMediaCache);

  readonly enqueueMediaManifest = this.bind(mediaManifests.enqueueMediaManifest);
  readonly listMediaManifests = this.bind(mediaManifests.listMediaManifests);
  readonly hasReadyMediaManifests = this.bind(mediaManifests.hasReadyMediaManifests);
  readonly claimMediaManifests = this.bind(mediaManifests.claimMediaManifests);
  readonly applyMediaReceipt = this.bind(mediaManifests.applyMediaReceipt);
  readonly markMediaManifestFailed = this.bind(mediaManifests.markMediaManifestFailed);

  readonly upsertFieldSubjectSnapshot = this.bind(snapshots.upsertFieldSubjectSnapshot);
  readonly getFieldSubjectSnapshot = this.bind(snapshots.getFieldSubjectSnapshot);
  readonly listFieldSubjectSnapshots = this.bind(snapshots.listFieldSubjectSnapshots);

  readonly claimReceipts = this.bind(receipts.claimReceipts);
  readonly markReceiptDone = this.bind(receipts.markReceiptDone);
  readonly markReceiptFailed = this.bind(receipts.markReceiptFailed);
  readonly requeueDeadLetterReceipt = this.bind(receipts.requeueDeadLetterReceipt);
  readonly listReceipts = this.bind(receipts.listReceipts);
  /**
   * The scope may be left out, and the figures then cover every owner on the phone.
   */
  readonly getHealth = this.bind(health.getHealth);

  /**
   * An empty key is refused before the database is touched. The write goes through takeTurn, while
   * getMeta reads straight from the connection. Both are ordinary methods that rely on this, so
   * unlike the bound fields they cannot be detached from the object.
   */
  async setMeta(key: string, value: string, now: OfficeMoment = officeTime.now()): Promise<void> {
    assertNonEmpty(key, 'meta key');
    await takeTurn(this.database, (db) => writeMeta(db, key, value, now));
  }

  async getMeta(key: string): Promise<string | null> {
    return readMeta(await this.db(), key);
  }
}

/**
 * The instance shared by everyone who imports this module, tied to the default client. Code that
 * needs another database builds its own store with another source.
 */
export const mobileAgentV1Store = new MobileAgentV1Store();
