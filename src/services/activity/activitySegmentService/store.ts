import { keyValue } from '#platform/keyValue';
import { getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { createChain, singleFlight } from '@/utils/async';
import { isRecord, recordsOf } from '@/utils/plainData';
import { type ActivitySegment, finishSegment, isRetired, retireIfExpired, type SegmentOwner } from './segment';

export interface ActivitySegmentStore extends Record<'workerId' | 'projectId' | 'timeEntryId', string | null> {
  currentSegment: ActivitySegment | null;
  closedSegments: ActivitySegment[];
}

const KEY = '@activity_segments';
const MOST_ROWS = 500;
/** Android cannot read back a value above about 2 MB, and the unsent segments would be lost with the sent ones. */
const MOST_CHARACTERS = 1_500_000;

export const isSentWithoutEnvelope = (segment: ActivitySegment) => segment.synced === 1 && !segment.rawRetentionVersion;

/** Throws for a text that is no store. What an ended process left open is closed where it was last seen. */
function parseStore(text: string | null): ActivitySegment[] {
  if (!text) return [];
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored) || !Array.isArray(stored.closedSegments)) throw new Error('activity_segment_store_unreadable');
  const { currentSegment: open, closedSegments } = stored as unknown as ActivitySegmentStore;
  const closed = recordsOf(closedSegments);
  const isLeftOpen = open?.rawRetentionVersion === 1 && !closed.some(({ id }) => id === open.id);
  const finished = isLeftOpen ? finishSegment(open, open.endTime) : null;
  return finished ? [...closed, finished] : closed;
}

/** The closed segments of every worker and visit on this phone, oldest first, under one key. */
export class SegmentStore {
  segments: ActivitySegment[] = [];
  /** Rises whenever a place in the list may have come to mean another segment. */
  revision = 0;
  private isLoaded = false;
  private readonly inTurn = createChain();

  constructor(private readonly readRun: () => { owner: SegmentOwner | null; open: ActivitySegment | null }) {}

  /** Rejects while the stored value cannot be read; segments then gather in memory, and nothing is written over it. */
  readonly load = singleFlight(async () => {
    if (this.isLoaded) return;
    this.segments = [...parseStore(await keyValue.getItem(KEY)), ...this.segments];
    this.isLoaded = true;
    this.revision += 1;
  });

  append(segment: ActivitySegment): void {
    this.segments.push(segment);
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
    const going = new Set(this.segments.filter(mayGo).slice(0, most));
    if (going.size === 0) return;
    this.segments = this.segments.filter((segment) => !going.has(segment));
    this.revision += 1;
  }

  /** Answers whether there were any. */
  retireExpired(): boolean {
    const clock = getRawRetentionClock();
    return this.segments.filter((segment) => retireIfExpired(segment, clock)).length > 0;
  }

  /** Writes what holds when its turn comes. */
  write(): Promise<void> {
    return this.inTurn(async () => {
      await this.load();
      this.retireExpired();
      const text = this.toText();
      if (text.length <= MOST_CHARACTERS) return keyValue.setItem(KEY, text);
      this.remove((segment) => segment.synced === 1, Math.ceil(this.segments.length / 2));
      return keyValue.setItem(KEY, this.toText());
    });
  }

  private toText(): string {
    const { owner, open } = this.readRun();
    const { workerId = null, projectId = null, timeEntryId = null } = owner ?? {};
    const store: ActivitySegmentStore = {
      currentSegment: open,
      closedSegments: this.segments,
      workerId,
      projectId,
      timeEntryId,
    };
    return JSON.stringify(store);
  }
}
