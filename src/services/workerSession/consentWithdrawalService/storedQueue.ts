/*
 * Turns the stored texts into a queue of withdrawals with their tokens, and writes it back.
 * Entries lie as JSON in keyValue, their tokens apart from them in secureStore under a key made
 * from the id. A change starts with StoredQueue.read, which remembers what it found, and hands the
 * full new list to write on that same object; a damaged queue goes through repair first. Nothing
 * here locks, so the caller must keep read and write together as one step.
 */
import { crypto } from '#platform/crypto';
import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { redactSecretsInString } from '@/config/redaction';
import { type CompleteSessionOwner, isCompleteOwner } from '@/store/auth/owner';
import { attempt } from '@/utils/attempt';
import { isFilled, isRecord } from '@/utils/plainData';

export interface ConsentWithdrawalEntry {
  id: string;
  /** Empty when the phone has lost it: only another token of the same owner can then deliver the withdrawal. */
  sessionToken: string;
  timestamp: number;
  /** Missing on withdrawals of sessions without a full identity. */
  owner?: CompleteSessionOwner;
  terminal?: boolean;
}

/** An entry as stored. Earlier versions kept the token in it; now it lies in the secure store. */
type StoredEntry = Omit<ConsentWithdrawalEntry, 'sessionToken'> & { sessionToken?: string };

export const MAX_WITHDRAWALS = 32;

const QUEUE_KEY = '@consent_withdrawal_pending_v2';
const SINGLE_KEY = '@consent_withdrawal_pending_v1';

function tokenKey(id: string): string {
  return `consent_withdrawal_${id.replaceAll('-', '')}`;
}

function isTimestamp(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0;
}

function isStoredEntry(value: unknown): value is StoredEntry {
  return (
    isRecord(value) &&
    isFilled(value.id) &&
    isTimestamp(value.timestamp) &&
    (value.sessionToken === undefined || isFilled(value.sessionToken)) &&
    (value.owner === undefined || isCompleteOwner(value.owner)) &&
    (value.terminal === undefined || typeof value.terminal === 'boolean')
  );
}

interface ParsedText {
  entries: StoredEntry[];
  isDamaged: boolean;
}

function parseQueue(text: string | null): ParsedText {
  if (text === null) return { entries: [], isDamaged: false };
  const queue: unknown = attempt(() => JSON.parse(text));
  if (!isRecord(queue) || queue.version !== 2 || !Array.isArray(queue.entries)) return { entries: [], isDamaged: true };
  // Tokens are filed by id, so two entries with one id would share a token: the first stays, and
  // the missing second makes the queue count as damaged.
  const entries = queue.entries
    .filter(isStoredEntry)
    .filter((entry, index, all) => all.findIndex((other) => other.id === entry.id) === index);
  return { entries, isDamaged: entries.length !== queue.entries.length };
}

/** The first versions kept one withdrawal, without an owner. */
function parseSingle(text: string | null): ParsedText {
  if (text === null) return { entries: [], isDamaged: false };
  const single: unknown = attempt(() => JSON.parse(text));
  if (!isRecord(single) || 'version' in single || !isFilled(single.sessionToken) || !isTimestamp(single.timestamp)) {
    return { entries: [], isDamaged: true };
  }
  const { sessionToken, timestamp } = single;
  // Each read makes up a new id until the entry is written into the queue, so looking it up by id
  // works only after that write.
  return { entries: [{ id: crypto.randomUuid(), sessionToken, timestamp }], isDamaged: false };
}

async function withToken(entry: StoredEntry): Promise<ConsentWithdrawalEntry> {
  // The default is evaluated only for entries that carry no token themselves. A token that the
  // secure store lacks becomes an empty text and makes the entry terminal.
  const { sessionToken = (await secureStore.getItem(tokenKey(entry.id))) ?? '', ...rest } = entry;
  return { ...rest, sessionToken, ...(!sessionToken && { terminal: true }) };
}

/** The queue at one moment, and the one way to change it. To be used by one caller at a time. */
export class StoredQueue {
  private constructor(
    readonly entries: readonly ConsentWithdrawalEntry[],
    private readonly damagedTexts: readonly (readonly [key: string, text: string | null])[],
    /** Some tokens still lie beside their entries, or the single withdrawal of the first versions is still there. */
    readonly isOutdated: boolean,
    private readonly securedTokens: ReadonlyMap<string, string>,
    private readonly singleText: string | null,
  ) {}

  /**
   * 32 listed withdrawals and a single one make 33: damaged, though both texts are sound. Repair
   * then has no text to keep and just trims.
   */
  get isDamaged(): boolean {
    return this.damagedTexts.length > 0 || this.entries.length > MAX_WITHDRAWALS;
  }

  static async read(): Promise<StoredQueue> {
    const [queueText, singleText] = await Promise.all([keyValue.getItem(QUEUE_KEY), keyValue.getItem(SINGLE_KEY)]);
    const queue = parseQueue(queueText);
    const single = parseSingle(singleText);
    const listed = await Promise.all(queue.entries.map(withToken));
    // A write cut short may have listed the single withdrawal already without removing its old
    // text. Its id is new at each read, so token and timestamp tell that it is the same.
    const earlier = (await Promise.all(single.entries.map(withToken))).filter(
      (entry) =>
        !listed.some(
          (other) => !other.owner && other.sessionToken === entry.sessionToken && other.timestamp === entry.timestamp,
        ),
    );
    const secured = listed.filter((_, index) => queue.entries[index]?.sessionToken === undefined);
    return new StoredQueue(
      [...listed, ...earlier],
      [
        ...(queue.isDamaged ? [[QUEUE_KEY, queueText] as const] : []),
        ...(single.isDamaged ? [[SINGLE_KEY, singleText] as const] : []),
      ],
      singleText !== null || secured.length < listed.length,
      new Map(secured.map((entry) => [entry.id, entry.sessionToken])),
      singleText,
    );
  }

  /**
   * Tokens are stored first and deleted last, so that an interruption leaves a token without an
   * entry rather than an entry without its token. The single text goes only after the queue holds
   * its withdrawal.
   */
  async write(entries: readonly ConsentWithdrawalEntry[]): Promise<void> {
    for (const { id, sessionToken } of entries) {
      if (sessionToken && this.securedTokens.get(id) !== sessionToken) {
        await secureStore.setItem(tokenKey(id), sessionToken);
      }
    }
    const stored = entries.map(({ sessionToken, ...rest }) => rest);
    await keyValue.update(QUEUE_KEY, () =>
      stored.length > 0 ? JSON.stringify({ version: 2, entries: stored }) : null,
    );
    if (this.singleText !== null && (await keyValue.getItem(SINGLE_KEY)) === this.singleText) {
      await keyValue.removeItem(SINGLE_KEY);
    }
    for (const id of this.securedTokens.keys()) {
      if (!entries.some((entry) => entry.id === id)) await secureStore.deleteItem(tokenKey(id)).catch(() => undefined);
    }
  }

  /** Keeps a damaged text for later inspection, and what is sound of it in the queue. */
  async repair(): Promise<StoredQueue> {
    // Must come before the write, which overwrites the queue and removes the single text.
    for (const [key, text] of this.damagedTexts) {
      await keyValue.setItem(`${key}_damaged`, redactSecretsInString(text ?? ''));
    }
    // Sorting only chooses who stays: of 33 entries the one with the lowest timestamp goes, and
    // the rest keep their order of delivery.
    const newest = [...this.entries].sort((a, b) => b.timestamp - a.timestamp).slice(0, MAX_WITHDRAWALS);
    await this.write(this.entries.filter((entry) => newest.includes(entry)));
    // Read anew, as this object still holds the tokens and the single text from before the write.
    return StoredQueue.read();
  }
}
