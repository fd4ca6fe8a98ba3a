import { isRecord } from './define';

export interface JournalEntry {
  number: number;
  at: number;
  kind: 'query' | 'mutation' | 'action' | 'http';
  /** "timeEntries:checkIn" or "POST /auth/worker/login" */
  name: string;
  arguments: unknown;
  outcome: string;
}

const LONGEST = 1000;
const LONGEST_TEXT = 500;
const LONGEST_LIST = 25;
const SECRET_FIELD = /token|password|authorization|signature|secret/i;

/** What was asked of the backend, and how it went, without the secrets that came along. */
export class Journal {
  private entries: JournalEntry[] = [];
  private count = 0;

  constructor(private readonly now: () => number) {}

  /** Answers the entry, whose outcome may still change. */
  note(kind: JournalEntry['kind'], name: string, args: unknown, outcome = 'answered'): JournalEntry {
    this.count += 1;
    const entry = { number: this.count, at: this.now(), kind, name, arguments: withoutSecrets(args), outcome };
    this.entries.push(entry);
    if (this.entries.length > LONGEST) this.entries.shift();
    return entry;
  }

  list(): JournalEntry[] {
    return [...this.entries];
  }
}

/** Uploads carry thousands of rows: a few tell enough. */
function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string' && value.length > LONGEST_TEXT) return `${value.slice(0, LONGEST_TEXT)}…`;
  if (Array.isArray(value)) return value.slice(0, LONGEST_LIST).map(withoutSecrets);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      SECRET_FIELD.test(name) && member ? '[REDACTED]' : withoutSecrets(member),
    ]),
  );
}
