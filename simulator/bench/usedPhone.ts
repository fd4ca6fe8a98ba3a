/*
 * Gives a phone the history of many days of work, on the simulator's backend and in the phone's
 * own storage. The backend's visits and thread come first, because the ledger copies the visits
 * with their ids, and the drafts and the agent's records refer to the thread. The key-value store
 * follows, since it yields the device id for the agent's records. Both databases are then filled
 * through the application's own stores, with times of the days concerned, and closed.
 */
import { join } from 'node:path';
import type { SqliteConnection } from '#platform/sqlite';
import { MobileAgentV1EncryptedDatabaseOpener } from '@/database/encryptedDatabaseOpener';
import { MobileAgentV1SqliteClient, MobileAgentV1Store, type PulledCommand } from '@/database/mobileAgentV1';
import { command, fieldAction, page, photo, reply } from '@/database/mobileAgentV1/testing/samples';
import { OfflineV2SqliteClient, OfflineV2Store, runOfflineV2Retention } from '@/database/offlineV2';
import { createKeyValueStore } from '@/platform/keyValue/keyValue.node';
import { storageOf } from '@/platform/node/storageOf';
import {
  conversationDraftStorageKey,
  emptyConversationDraft,
  threadConversationKey,
} from '@/services/mobileAgent/conversations/draftStore';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { type OfficeTime, officeTime } from '@/utils/time';
import { addMessage, threadFor } from '../backend/rules/agent/threads';
import { shiftsOfDay } from '../backend/rules/schedule';
import { closeEntry, openEntry } from '../backend/rules/toldVisits';
import type { Document } from '../backend/store';
import type { Simulator } from '../start';
import { addPoints, HOUR } from './ledger';

const DAY = 24 * HOUR;
const POINT_EVERY_MS = 300_000;

const FEED = '@mmkv:@notif_state_v2';
const MOST_NOTICES = 50;
/**
 * These names go straight into the text of an UPDATE, as SQL cannot bind a table name, so each
 * must be a table with the columns state, synced_at and updated_at.
 */
const OUTBOXES = [
  'mobile_agent_receipts_outbox_v1',
  'notification_open_events_v1',
  'worker_reply_outbox_v1',
  'field_action_outbox_v1',
  'media_manifest_outbox_v1',
];

interface Owner {
  companyId: string;
  workerId: string;
}

/** The worker's visits of so many days, today's included, as the backend has them: of the latest it may know already. */
function workedDays({ backend, phone }: Simulator, { workerId }: Owner, days: number): Document<'timeEntries'>[] {
  return backend.change((db) => {
    const worker = db.get('workers', workerId)!;
    const known = db.all('timeEntries', (entry) => entry.workerId === workerId && entry.checkOut !== undefined);
    // Today counts as one of the days: with days at 30 the first is 29 days back, and the last
    // index, 29, lands on today.
    const firstDay = addDaysToKey(toRomaniaDateKey(phone.time.now()), 1 - days);
    const dayKeys = Array.from({ length: days }, (_, index) => addDaysToKey(firstDay, index));
    return dayKeys
      .flatMap((day) => shiftsOfDay(db, workerId, day))
      .map(({ assignment, startsAt, endsAt }) => {
        // A shift matches a finished visit by its Romanian calendar day, not by its exact start,
        // so a visit that began some minutes early or late is used again instead of being doubled.
        const stored = known.find(({ checkIn }) => toRomaniaDateKey(checkIn) === toRomaniaDateKey(startsAt));
        if (stored) return stored;
        const project = db.get('projects', assignment.projectId)!;
        const operationId = `past:${startsAt}`;
        const entry = openEntry(db, { worker, project, at: startsAt, source: 'auto', operationId });
        return closeEntry(db, entry, { at: endsAt, operationId: `${operationId}:end` });
      });
  });
}

async function fillLedger(db: SqliteConnection, owner: Owner, entries: Document<'timeEntries'>[], now: number) {
  // The store's clock reads this variable, so moving it before each commit dates the records to
  // the visit and not to the moment of filling.
  let at = now;
  const store = new OfflineV2Store({ getDb: async () => db, now: () => at });
  const common = { ...owner, sessionGeneration: 1, payload: { source: 'mobile' } };
  const accepted = { serverReceiptStatus: 'applied', payloadHash: 'fnv1a32:00000000' };
  for (const { _id, projectId, projectName, checkIn, checkOut, hoursWorked } of entries) {
    const begun = { operationId: `in_${_id}`, idempotencyKey: `in_${_id}` };
    const ended = { operationId: `out_${_id}`, idempotencyKey: `out_${_id}` };
    const visit = { ...common, projectId, projectName };
    at = checkIn;
    const arrival = await store.commitCheckIn({
      ...visit,
      ...begun,
      checkInTs: checkIn,
      dateKey: toRomaniaDateKey(checkIn),
    });
    // Marked done at once with the backend's entry id, as though the server had answered at the
    // moment of the check-in, so that the visit does not wait to be sent.
    await store.markOutboxDone({ ...arrival, ...begun, ...accepted, serverEntryId: _id, serverReceiptAt: at });
    at = checkOut!;
    const departure = await store.commitCheckOut({
      ...visit,
      ...ended,
      ...arrival,
      checkOutTs: at,
      hoursWorked: hoursWorked!,
    });
    await store.markOutboxDone({ ...departure, ...ended, ...accepted, serverEntryId: _id, serverReceiptAt: at });
  }
  for (const { projectId, checkIn, checkOut } of entries) {
    // The check-in alone decides: a visit that began before the retention period gets no points,
    // one exactly at its limit still does.
    if (checkIn < now - RAW_RETENTION_MS) continue;
    // Nothing is sensed before the shift or after it.
    const hours = { firstAt: checkIn + HOUR, count: Math.floor((checkOut! - checkIn - 2 * HOUR) / POINT_EVERY_MS) };
    // A visit of eight hours leaves six when an hour is cut from either end, which at 300,000 ms a
    // step makes 72 points.
    await addPoints(db, { ...owner, projectId }, { ...hours, everyMs: POINT_EVERY_MS });
  }
  // Comes before retention, so that it finds the points archived and synced. There is no
  // condition: points that were in the ledger before are marked too.
  await db.run("UPDATE location_activity_samples_v2 SET archive_state = 'verified', synced_location = 1");
  await runOfflineV2Retention(db, now);
}

/** One message of the office a day, read and answered, one field action and one photo. All have reached the office. */
async function fillAgent(
  db: SqliteConnection,
  owner: Owner,
  deviceId: string,
  threadId: string,
  days: number,
  now: number,
) {
  const store = new MobileAgentV1Store({ getDb: async () => db });
  const scope = { ...owner, deviceId, sessionGeneration: 1 };
  const lease = { scope, owner: 'bench' };
  // Kept to be put back at the end: the loop invents its own cursors, and the next real pull has
  // to go on from where the phone was.
  const cursor = await store.getPullCursor(scope);
  const pull = async (commands: PulledCommand[], nextCursor: string | null, receivedAt: OfficeTime) =>
    store.persistPulledPage(
      page({ scope, commands, fromCursor: await store.getPullCursor(scope), nextCursor, receivedAt }),
    );
  // From the oldest day to yesterday: with days at 3 the ids are day_3, day_2 and day_1, and
  // nothing is dated today.
  for (let age = days; age > 0; age -= 1) {
    const at = officeTime.told(now - age * DAY);
    const id = `day_${age}`;
    await pull([command(id, { createdAt: at }, scope)], id, at);
    const leased = await store.claimNextCommand({ ...lease, now: at });
    const messageId = `message-${id}`;
    await store.upsertInboxFromCommand({
      command: leased!,
      kind: 'message',
      messageId,
      threadId,
      body: id,
      receivedAt: at,
    });
    await store.markCommandSucceeded(id, 'bench', {}, at);
    await store.recordNotificationOpened({ scope, messageId, threadId, openedAt: at });
    await store.enqueueWorkerReply(reply(id, { scope, threadId, createdAt: at }));
    await store.enqueueFieldAction(fieldAction(id, { scope, occurredAt: at }));
    await store.enqueueMediaManifest(photo(id, { scope, threadId, occurredAt: at }));
    // Done within each day, so that the rows bear that day's time. Rows already done keep theirs,
    // and the first round also closes whatever waited in these outboxes before.
    for (const table of OUTBOXES) {
      await db.run(`UPDATE ${table} SET state = 'done', synced_at = ?1, updated_at = ?1 WHERE state <> 'done'`, [at]);
    }
  }
  // An empty page, dated now, that only brings back the cursor from before the loop.
  await pull([], cursor, officeTime.told(now));
  // The next opening forgets what is too old.
  await db.run("DELETE FROM mobile_agent_meta_v1 WHERE key = 'content_retention_last_run_at'");
}

/** The office's thread, with a message of each day. */
function writeThread({ backend, phone }: Simulator, { workerId }: Owner, days: number): string {
  return backend.change((db) => {
    const thread = threadFor(db, db.get('workers', workerId)!, { destination: 'office' });
    const sent = { direction: 'outbound', authorKind: 'supervisor', intent: 'message', status: 'seen' } as const;
    for (let age = days; age > 0; age -= 1) {
      addMessage(db, thread, {
        ...sent,
        mediaKind: 'text',
        body: `day_${age}`,
        createdAt: phone.time.now() - age * DAY,
      });
    }
    return thread._id;
  });
}

async function fillKeyValues(phoneFolder: string, owner: Owner, threadId: string, days: number, now: number) {
  const values = createKeyValueStore(() => join(phoneFolder, 'keyValue'));
  const ownerKey = JSON.stringify([owner.companyId, owner.workerId]);
  // Newest first, one a day and 50 at the most: 365 days give the ages 0 to 49, 20 days give 0 to
  // 19.
  const items = Array.from({ length: Math.min(days, MOST_NOTICES) }, (_, age) => ({
    id: `notice_${age}`,
    type: 'approval',
    title: 'Ore aprobate',
    body: 'Orele tale au fost aprobate.',
    createdAt: now - age * DAY,
    read: true,
  }));
  await values.setItem(FEED, JSON.stringify({ ownerKey, items }));
  // One draft for each day, of which number 0 belongs to the real thread; the others get made-up
  // thread ids.
  for (let number = 0; number < days; number += 1) {
    const thread = number === 0 ? threadId : `thread_${number}`;
    const key = conversationDraftStorageKey({ ...owner, conversationKey: threadConversationKey(thread) });
    await values.setItem(key, JSON.stringify({ ...emptyConversationDraft(), text: 'Ajung mai târziu' }));
  }
  // Nothing here writes this key, so it must be in the storage before the filling starts.
  return (await values.getItem('@reliability_device_id_v1'))!;
}

/** Gives a phone, while its application is closed, what so many days of work leave on it and on the backend. */
export async function layDownDays(days: number, simulator: Simulator, folder: string, owner: Owner): Promise<void> {
  const now = simulator.phone.time.now();
  const phoneFolder = join(folder, 'phone');
  const storage = () => storageOf(phoneFolder);
  const entries = workedDays(simulator, owner, days);
  const threadId = writeThread(simulator, owner, days);
  const deviceId = await fillKeyValues(phoneFolder, owner, threadId, days, now);

  const ledger = new OfflineV2SqliteClient({ storage });
  const agent = new MobileAgentV1SqliteClient(new MobileAgentV1EncryptedDatabaseOpener(storage));
  const [ledgerDb, agentDb] = [await ledger.getDb(), await agent.getDb()];
  // Spares the wait for the disk at each of the many small commits. SQLite keeps this setting for
  // the connection only, so later openings of the same files do not inherit it.
  for (const db of [ledgerDb, agentDb]) await db.exec('PRAGMA synchronous = OFF');
  await fillLedger(ledgerDb, owner, entries, now);
  await fillAgent(agentDb, owner, deviceId, threadId, days, now);
  await Promise.all([ledger.destroy(), agent.destroy()]);
}
