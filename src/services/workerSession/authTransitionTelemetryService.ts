/*
 * Keeps a bounded journal of sign-in events in memory and in the phone's key-value storage. An
 * input is normalised and its details redacted, then the event joins the records in memory, which
 * are merged with the stored ones, cut and saved. The readers look at memory alone, so they miss
 * earlier events until a load has finished. Users of the instance exported at the end share one
 * timeline.
 */
import { crypto } from '#platform/crypto';
import { redactSecretsDeep } from '@/config/redaction';
import { copyPlainRecord, type PlainRecord, toCode, toToken } from '@/utils/plainData';
import { StoredRecords, toLimit } from '@/utils/storedRecords';
import { phoneTime } from '@/utils/time';

export type AuthTransitionSeverity = 'info' | 'warning' | 'error';

export interface AuthTransitionEvent {
  id: string;
  eventCode: string;
  source: string;
  severity: AuthTransitionSeverity;
  workerId?: string;
  companyId?: string;
  metadata?: PlainRecord;
  timestamp: number;
}

export interface AuthTransitionInput {
  eventCode: string;
  source?: string;
  severity?: AuthTransitionSeverity;
  workerId?: string | null;
  companyId?: string | null;
  metadata?: PlainRecord | null;
  timestamp?: number;
}

const TIMELINE_KEY = '@auth_transition_timeline_v1';
/**
 * Applied at each capture; reading does not shorten the journal.
 */
const MAX_EVENTS = 500;
const MAX_TEXT_LENGTH = 80;

function inferSeverity(eventCode: string): AuthTransitionSeverity {
  // Errors are tested first, so a code that fits both patterns, such as 'refresh_failed_retry', is
  // an error. A match anywhere in the code is enough.
  if (/failed|invalid|reject|blocked|expired|error/.test(eventCode)) return 'error';
  if (/warning|soon|retry|pending/.test(eventCode)) return 'warning';
  return 'info';
}

function toEvent(input: AuthTransitionInput): AuthTransitionEvent {
  // Cleaned before the severity is inferred, because the patterns are in lower case: 'Login With
  // Token -- Rejected!' becomes 'login_with_token_rejected', in which 'reject' is found.
  const eventCode = toCode(input.eventCode, MAX_TEXT_LENGTH, 'auth_unknown');
  const timestamp = input.timestamp ?? phoneTime.now();
  return {
    id: `auth_evt_${timestamp}_${crypto.random().toString(36).slice(2, 8)}`,
    eventCode,
    source: toCode(input.source, MAX_TEXT_LENGTH, 'mobile'),
    severity: input.severity || inferSeverity(eventCode),
    workerId: toToken(input.workerId, MAX_TEXT_LENGTH),
    companyId: toToken(input.companyId, MAX_TEXT_LENGTH),
    metadata: redactSecretsDeep(copyPlainRecord(input.metadata)),
    timestamp,
  };
}

/** A local journal of sign-in, refresh and restore, which explains a sign-in problem after the fact. */
export class AuthTransitionTelemetryService {
  private readonly timeline = new StoredRecords<AuthTransitionEvent>(TIMELINE_KEY);

  initialize(): Promise<void> {
    return this.timeline.load();
  }

  async captureEvent(input: AuthTransitionInput): Promise<AuthTransitionEvent> {
    const event = toEvent(input);
    // Added before the load is awaited, so that calls made at the same time keep their order. The
    // readers can see the event before it is saved.
    this.timeline.records.push(event);
    await this.timeline.load();
    // Drops from the front, thus by position and not by timestamp. It has to follow the load,
    // which puts the stored events before the new ones: 500 stored and one new make 501, and the
    // first goes.
    this.timeline.records = this.timeline.records.slice(-MAX_EVENTS);
    await this.timeline.save();
    return event;
  }

  getRecentEvents(limit?: number): AuthTransitionEvent[] {
    // Sorts a copy, since the cut at the next capture and getEventsAsWritten both rely on the
    // order of arrival.
    return [...this.timeline.records].sort((a, b) => b.timestamp - a.timestamp).slice(0, toLimit(limit, 200, 1000));
  }

  /** Newest first, in the order in which they came: the phone's clock may have been set in between. */
  getEventsAsWritten(): AuthTransitionEvent[] {
    return [...this.timeline.records].reverse();
  }

  getStats(): { total: number; errors: number; warnings: number } {
    const count = (severity: AuthTransitionSeverity) =>
      this.timeline.records.filter((event) => event.severity === severity).length;
    // Events of severity 'info' count in the total alone, so errors and warnings may add up to
    // less.
    return { total: this.timeline.records.length, errors: count('error'), warnings: count('warning') };
  }

  clearAll(): Promise<void> {
    return this.timeline.clear();
  }
}

export const authTransitionTelemetryService = new AuthTransitionTelemetryService();
