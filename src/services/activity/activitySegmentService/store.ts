import { keyValue } from '#platform/keyValue';
import { getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { createChain, singleFlight } from '@/utils/async';
import { isRecord, recordsOf } from '@/utils/plainData';
import { type ActivitySegment, finishSegment, isRetired, retireIfExpired, type SegmentOwner } from './segment';

/** What was being recorded when it was last written. Earlier versions kept all closed segments beside it. */
interface StoredRun extends Record<'workerId' | 'projectId' | 'timeEntryId', string | null> {
  currentSegment: ActivitySegment | null;
  closedSegments: ActivitySegment[];
}

const RUN_KEY = '@activity_segments_run';
const DAY_KEY_PREFIX = '@activity_segments_day_';
const EARLIER_KEY = '@activity_segments';
const DAY_MS = 86_400_000;
const MOST_ROWS = 500;

const keyOf = ({ startTime }: ActivitySegment) => DAY_KEY_PREFIX + Math.floor(startTime / DAY_MS);

export const isSentWithoutEnvelope = (segment: ActivitySegment) => segment.synced === 1 && !segment.rawRetentionVersion;

const unreadable = () => new Error('activity_segment_store_unreadable');

async function readDay(key: string): Promise<ActivitySegment[]> {
  const stored: unknown = JSON.parse((await keyValue.getItem(key)) ?? '[]');
  if (!Array.isArray(stored)) throw unreadable();
  return recordsOf(stored as ActivitySegment[]);
}

/** What an ended process left open is closed where it was last seen. */
async function readRun(key: string): Promise<ActivitySegment[]> {
  const text = await keyValue.getItem(key);
  if (!text) return [];
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored) || !Array.isArray(stored.closedSegments)) throw unreadable();
  const { currentSegment: open, closedSegments } = stored as unknown as StoredRun;
  const closed = recordsOf(closedSegments);
  const isLeftOpen = open?.rawRetentionVersion === 1 && !closed.some(({ id }) => id === open.id);
  const finished = isLeftOpen ? finishSegment(open, open.endTime) : null;
  return finished ? [...closed, finished] : closed;
}

/** The closed segments of every worker and visit on this phone, oldest first, under a key for each day. */
export class SegmentStore {
  segments: ActivitySegment[] = [];
  /** Rises whenever a place in the list may have come to mean another segment. */
  revision = 0;
  private isLoaded = false;
  private hasEarlierKey = false;
  private readonly inTurn = createChain();
  private readonly changedKeys = new Set<string>();

  constructor(private readonly readOpen: () => { owner: SegmentOwner | null; open: ActivitySegment | null }) {}

  /** Rejects while a stored value cannot be read; segments then gather in memory, and nothing is written over it. */
  readonly load = singleFlight(async () => {
    if (this.isLoaded) return;
    const days = (await keyValue.getAllKeys()).filter((key) => key.startsWith(DAY_KEY_PREFIX)).sort();
    const ofDays = (await Promise.all(days.map(readDay))).flat();
    // On some phones the earlier key has grown beyond what Android reads back.
    const earlier = await readRun(EARLIER_KEY).catch(() => null);
    const known = new Set(ofDays.map(({ id }) => id));
    const others = [...(earlier ?? []), ...(await readRun(RUN_KEY))].filter(({ id }) => !known.has(id));
    this.segments = [...ofDays, ...others, ...this.segments];
    this.noteChange(others);
    this.hasEarlierKey = earlier !== null;
    this.isLoaded = true;
    this.removeSent();
    this.revision += 1;
  });

  /** What is changed in place is written with the next write. */
  noteChange(segments: readonly ActivitySegment[]): void {
    for (const segment of segments) this.changedKeys.add(keyOf(segment));
  }

  append(segment: ActivitySegment): void {
    this.segments.push(segment);
    this.noteChange([segment]);
    const excess = this.segments.length - MOST_ROWS;
    if (excess <= 0) return;
    this.remove((one) => isSentWithoutEnvelope(one) || isRetired(one), excess);
    if (this.segments.length <= MOST_ROWS) return;
    console.warn(
      `[SegmentService] ${this.segments.length} unsynced segments exceed the ${MOST_ROWS}-row warning threshold; preserving all evidence`,
    );
  }

  /** The oldest first. */
  remove(mayGo: (segment: ActivitySegment) => boolean, most = Infinity): void {
    const going = this.segments.filter(mayGo).slice(0, most);
    if (going.length === 0) return;
    const gone = new Set(going);
    this.segments = this.segments.filter((segment) => !gone.has(segment));
    this.noteChange(going);
    this.revision += 1;
  }

  removeSent(): void {
    this.remove(({ synced }) => synced === 1);
  }

  /** Answers whether there were any. */
  retireExpired(): boolean {
    const clock = getRawRetentionClock();
    const retired = this.segments.filter((segment) => retireIfExpired(segment, clock));
    this.noteChange(retired);
    return retired.length > 0;
  }

  /** Writes what holds when its turn comes. */
  write(): Promise<void> {
    return this.inTurn(async () => {
      await this.load();
      this.retireExpired();
      for (const key of [...this.changedKeys]) await this.writeDay(key);
      const { owner, open } = this.readOpen();
      const { workerId = null, projectId = null, timeEntryId = null } = owner ?? {};
      const run: StoredRun = { currentSegment: open, closedSegments: [], workerId, projectId, timeEntryId };
      await keyValue.setItem(RUN_KEY, JSON.stringify(run));
      if (this.hasEarlierKey) await keyValue.removeItem(EARLIER_KEY);
      this.hasEarlierKey = false;
    });
  }

  private async writeDay(key: string): Promise<void> {
    const ofDay = this.segments.filter((segment) => keyOf(segment) === key);
    this.changedKeys.delete(key);
    try {
      const texts = ofDay.map((segment) => JSON.stringify(segment));
      await (texts.length > 0 ? keyValue.setList(key, texts) : keyValue.removeItem(key));
    } catch (error) {
      this.changedKeys.add(key);
      throw error;
    }
  }
}
