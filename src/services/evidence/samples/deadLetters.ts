/*
 * Keeps a stored list of samples that were given up on, one entry per channel, company and sample.
 * Recording adds an entry or updates the known one; resurrecting marks location samples unsent
 * again and takes their entries off the list. Both change the list through keyValue.update under
 * one key, working from the text it hands them. Entries that can still return are exempt from the
 * size limit.
 */
import { keyValue } from '#platform/keyValue';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import { safeMessageOf } from '@/services/offlineSync/reporting';
import { readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { SampleChannel } from './answers';

export interface SampleDeadLetterEntry {
  channel: SampleChannel;
  companyId: string;
  sampleId: string;
  reason: string;
  firstFailedAt: number;
  lastFailedAt: number;
  retries: number;
}

const KEY = '@sample_sync_dead_letter_v1';
const LONGEST_REASON = 300;
const RETRIES_BEFORE_GIVING_UP = 4;
/** Of the entries that nothing will bring back; the newest stay. */
const MOST_FINAL_ENTRIES = 1000;

type Entries = SampleDeadLetterEntry[];

/**
 * Missing text is parsed as an empty string, which JSON.parse refuses, so it takes the same path
 * as malformed text.
 */
const parse = (text: string | null) => recordsOf<SampleDeadLetterEntry>(attempt(() => JSON.parse(text ?? '')));

/**
 * A location entry may return with 1 to 3 retries and is final from 4. An activity entry is final
 * from the start.
 */
const canReturn = (entry: SampleDeadLetterEntry) =>
  entry.channel === 'location' && entry.retries < RETRIES_BEFORE_GIVING_UP;

/**
 * Final entries are dropped from the front of the list, where the oldest additions are: of 1003,
 * the first 3 go, and up to 1000 none do. An updated entry keeps its place.
 */
function withinLimit(entries: Entries): Entries {
  const dropped = new Set(entries.filter((entry) => !canReturn(entry)).slice(0, -MOST_FINAL_ENTRIES));
  return entries.filter((entry) => !dropped.has(entry));
}

/** Rejects when the list cannot be read or written: the sample must then stay unsent, or it would leave no trace. */
export async function recordSampleDeadLetter(
  channel: SampleChannel,
  companyId: string,
  sampleId: string,
  failure: string,
): Promise<void> {
  const latest = { reason: safeMessageOf(failure).slice(0, LONGEST_REASON), lastFailedAt: phoneTime.now() };
  await keyValue.update(KEY, async (text) => {
    const entries = parse(text);
    const known = entries.find(
      (entry) => entry.channel === channel && entry.companyId === companyId && entry.sampleId === sampleId,
    );
    // A repeated failure replaces the reason and the last time and adds a retry, while
    // firstFailedAt keeps the time of the first.
    if (known) Object.assign(known, latest, { retries: known.retries + 1 });
    else entries.push({ channel, companyId, sampleId, ...latest, firstFailedAt: latest.lastFailedAt, retries: 1 });
    return JSON.stringify(withinLimit(entries));
  });
}

/** Gives the company's location samples another chance. Never rejects: the next healthy pass tries again. */
export async function resurrectSampleDeadLetters(channel: SampleChannel): Promise<void> {
  // With nobody signed in this is undefined, which equals no entry's company, so nothing returns.
  const companyId = readSignedInWorker()?.companyId;
  const returns = (entry: SampleDeadLetterEntry) =>
    entry.channel === channel && entry.companyId === companyId && canReturn(entry);
  await keyValue
    .update(KEY, async (text) => {
      const entries = parse(text);
      const ids = entries.filter(returns).map((entry) => entry.sampleId);
      // Handing back the same text leaves the list as it was and skips the database call.
      if (ids.length === 0) return text;
      // The samples are marked unsent before their entries go. If this rejects, no shortened list
      // is returned, so the entries are not lost while their samples still count as sent.
      await offlineSyncPartner('offlineDb').markLocationSamplesUnsynced(ids, companyId);
      console.log(`[OfflineSyncService] Resurrected ${ids.length} ${channel} dead-letter sample(s) after healthy sync`);
      return JSON.stringify(entries.filter((entry) => !returns(entry)));
    })
    .catch(() => undefined);
}
