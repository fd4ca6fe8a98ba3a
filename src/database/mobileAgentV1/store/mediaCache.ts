/*
 * Keeps a record of the encrypted media files that were downloaded for a conversation, one row per
 * message. Reading, touching and deleting all go through a key made of the message and the full
 * sign-in scope, so an entry of another sign-in looks absent to them. Storing searches by message
 * alone and refuses a row that belongs elsewhere. Arguments are checked before the database is
 * asked for.
 */
import { demand } from '@/utils/importValues';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { allEqual, type Columns, findRow, hasValues, insertRow, updateRow } from '../../sql';
import type { ConversationMediaCacheEntry, ConversationMediaCacheIdentity } from '../types';
import { assertNonEmpty, assertScope, isTimestamp } from './checks';
import { type ConnectionSource, takeTurn, transact } from './context';
import { scopeColumns, toRecord } from './rows';
import { assertMediaTexts, assertSealedMedia, fileColumns, mediumColumns } from './sealedMedia';

const CACHE = 'conversation_media_cache_v1';

const mapConversationMediaCache: (row: Columns) => ConversationMediaCacheEntry = toRecord;

/** An entry belongs to the sign-in under which it was downloaded. */
function keyOf(identity: ConversationMediaCacheIdentity): Columns {
  assertScope(identity);
  assertNonEmpty(identity.messageId, 'messageId');
  return { message_id: identity.messageId, ...scopeColumns(identity) };
}

export async function getConversationMediaCache(source: ConnectionSource, identity: ConversationMediaCacheIdentity) {
  const key = keyOf(identity);
  const row = await findRow(await source.getDb(), CACHE, key);
  return row && mapConversationMediaCache(row);
}

/** Answers the entry that stands: when the medium was cached before, that one with its own file. */
export async function putConversationMediaCache(
  source: ConnectionSource,
  entry: ConversationMediaCacheEntry,
): Promise<ConversationMediaCacheEntry> {
  const { messageId, cachedAt, lastAccessedAt } = entry;
  const key = keyOf(entry);
  assertMediaTexts({ messageId });
  assertSealedMedia(entry, 'media cache');
  // Both times may be equal, as they are for an entry that has not been read since its download.
  demand(
    isTimestamp(cachedAt) && isTimestamp(lastAccessedAt) && lastAccessedAt >= cachedAt,
    'media cache timestamp is invalid',
  );
  // The file columns are left out on purpose: a medium sealed again has another file and must
  // still count as the same one.
  const identity = { ...key, ...mediumColumns(entry) };

  return transact(source, 'put_conversation_media_cache', async (db) => {
    // Searching with the full key would miss a row of another sign-in, and the insert would go
    // ahead instead of reporting the collision.
    const stored = await findRow(db, CACHE, { message_id: messageId });
    if (stored) {
      demand(hasValues(stored, identity), 'conversation media cache identity collision');
      // Nothing is written here, so the stored file and access time both stay. A caller that
      // brought another file can tell by comparing the locations.
      return mapConversationMediaCache(stored);
    }
    await insertRow(db, CACHE, {
      ...identity,
      ...fileColumns(entry),
      cached_at: cachedAt,
      last_accessed_at: lastAccessedAt,
    });
    return { ...entry };
  });
}

export async function touchConversationMediaCache(
  source: ConnectionSource,
  identity: ConversationMediaCacheIdentity,
  now: OfficeMoment = officeTime.now(),
): Promise<boolean> {
  const key = keyOf(identity);
  return takeTurn(source, async (db) => {
    const row = await findRow(db, CACHE, key);
    // A missing entry and a time before the download give the same answer. With cached_at 1000, a
    // touch at 999 changes nothing and one at 1000 is written.
    if (!row || now < Number(row.cached_at)) return false;
    await updateRow(db, CACHE, key, { last_accessed_at: now });
    return true;
  });
}

/** The file is the caller's to delete. With its location given, an entry that has come to name another one stays. */
export async function deleteConversationMediaCache(
  source: ConnectionSource,
  identity: ConversationMediaCacheIdentity,
  expectedEncryptedFileUri?: string,
): Promise<boolean> {
  const key = keyOf(identity);
  if (expectedEncryptedFileUri !== undefined) {
    assertNonEmpty(expectedEncryptedFileUri, 'expectedEncryptedFileUri');
    // As part of the key, the location is compared by the DELETE itself, so no separate read is
    // needed. Without it, the entry goes whatever file it names.
    key.encrypted_file_uri = expectedEncryptedFileUri;
  }
  return transact(source, 'delete_conversation_media_cache', async (db) => {
    const { changes } = await db.run(`DELETE FROM ${CACHE} WHERE ${allEqual(key)}`, Object.values(key));
    return changes > 0;
  });
}
