/*
 * Keeps one restore intent under each key as JSON text in the ledger's schema meta, and replaces
 * it only if it is still the one the caller started from. Reading and writing both check the key
 * first and bring intents to one canonical text, which is what gets compared. Damaged text throws
 * and does not read as null, so it cannot be mistaken for an empty record and overwritten.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { RESTORE_INTENT_PREFIX } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import {
  demand,
  importText,
  isRestoreDraft,
  parsedOrNothing,
  pick,
  type RestoreDraft,
} from '@/services/recovery/formats';

const MOST_KEY_CHARACTERS = 2048;
const MOST_STORED_CHARACTERS = 8192;
const INVALID = 'recovery_restore_local_invalid';

/** What this phone has asked of the server, or is about to: after a crash it asks again under the same ids. */
export function createRecoveryRestoreIntentStore(db: SqliteConnection) {
  async function read(key: string): Promise<RestoreDraft | null> {
    checkKey(key);
    const stored = await readSchemaMeta(db, key);
    if (stored === null) return null;
    // Text over the limit is not even parsed: it goes on as undefined, which intentText refuses.
    // Parsing the canonical text again leaves the caller with known members only.
    return JSON.parse(intentText(stored.length <= MOST_STORED_CHARACTERS ? parsedOrNothing(stored) : undefined));
  }

  return {
    read,
    /** False, with nothing written, when another writer was faster. */
    async compareAndSet(key: string, expected: RestoreDraft | null, next: RestoreDraft): Promise<boolean> {
      checkKey(key);
      // Both texts are made before the transaction, so an unsound intent throws before anything is
      // begun.
      const text = intentText(next);
      const expectedText = expected && intentText(expected);
      return runAtomicTransaction(db, 'recovery_restore_intent', async () => {
        const stored = await read(key);
        // Null stays null on both sides, so an expected null matches only a record that does not
        // exist yet. The read sits in the same transaction as the write; outside it, another
        // writer could come between them.
        if ((stored && intentText(stored)) !== expectedText) return false;
        await writeSchemaMeta(db, key, text);
        return true;
      });
    },
  };
}

/**
 * The ids are written out again and must give the very same key, so one owner cannot have two
 * records. A space after a comma parses to the same ids but fails this comparison.
 */
function checkKey(key: string): void {
  const isOurs = key.startsWith(RESTORE_INTENT_PREFIX) && key.length <= MOST_KEY_CHARACTERS;
  const owner = isOurs ? parsedOrNothing(key.slice(RESTORE_INTENT_PREFIX.length)) : undefined;
  demand(
    Array.isArray(owner) &&
      owner.length === 3 &&
      owner.every(importText) &&
      key === RESTORE_INTENT_PREFIX + JSON.stringify(owner),
    'recovery_restore_local_key',
  );
}

/** The one text that stands for an intent, whatever the order of its members was. */
function intentText(intent: unknown): string {
  demand(isRestoreDraft(intent), INVALID);
  const { requestId, candidate, cancellation, transfer, isRejected } = intent;
  return JSON.stringify({
    requestId,
    candidate: pick(candidate, ['pointId', 'revision', 'inventoryHash', 'capturedAt', 'verifiedAt', 'projectCount']),
    cancellation: cancellation && pick(cancellation, ['operationId', 'restoreId', 'expectedRevision']),
    transfer:
      transfer &&
      pick(transfer, ['restoreId', 'operationId', 'expectedRevision', 'expectedGeneration', 'candidateHash']),
    isRejected,
  });
}
