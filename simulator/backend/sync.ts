/*
 * Answers the client library's sync protocol over WebSockets. A message goes from its connection
 * to the query, mutation or action that it names, and a fault met on the way can change or hold
 * back the answer. Each connection remembers its watched queries and the version its client has
 * reached; when tables change, the affected queries run again and new answers go out in a
 * Transition from that version to the next. The connections share the server's counter ts, which
 * has to rise before the queries run again, so that their answers carry the new number.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { JSONValue } from 'convex/values';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Calls, Outcome } from './calls';
import type { Fault, Faults, Meeting } from './faults';
import type { Journal, JournalEntry } from './journal';
import type { TableName } from './store';

/** What the client library sends over "/api/<version>/sync"; it ignores fields that it does not know. */
type ClientMessage =
  | { type: 'Connect'; sessionId: string; maxObservedTimestamp?: string }
  | { type: 'ModifyQuerySet'; newVersion: number; modifications: QueryChange[] }
  | { type: 'Mutation' | 'Action'; requestId: number; udfPath: string; args: JSONValue[] }
  | { type: 'Authenticate'; baseVersion: number; tokenType: string }
  | { type: 'Event' };

type QueryChange =
  | { type: 'Add'; queryId: number; udfPath: string; args: JSONValue[]; journal?: string | null }
  | { type: 'Remove'; queryId: number };

/**
 * tablesRead is null until the first run, and until then the watch counts as affected by any
 * change. pageEnd is the journal of the last run, handed to the next one.
 */
interface Watch {
  queryId: number;
  args: JSONValue;
  note: JournalEntry;
  pageEnd: string | null;
  tablesRead: ReadonlySet<TableName> | null;
  /** The answer that the client holds, as text. */
  sent: string | null;
}

interface Version {
  querySet: number;
  identity: number;
  ts: bigint;
}

/** A client gives up on a silent connection after a minute. */
const PING_EVERY_MS = 15_000;
const LARGEST_MESSAGE = 16 * 1024 * 1024;

export class SyncServer {
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE });
  private readonly connections = new Set<Connection>();
  private readonly ping: NodeJS.Timeout;
  /** Grows with each change; a client waits for its own mutation's number before it shows the answer. */
  private ts = 1n;

  constructor(
    private readonly calls: Calls,
    private readonly faults: Faults,
    private readonly journal: Journal,
  ) {
    this.ping = setInterval(() => {
      for (const connection of this.connections) connection.send({ type: 'Ping' });
    }, PING_EVERY_MS);
    // Without unref this timer alone would keep the process alive.
    this.ping.unref();
  }

  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.sockets.handleUpgrade(request, socket, head, (webSocket) => {
      const connection = new Connection(webSocket, this, this.calls, this.faults, this.journal);
      this.connections.add(connection);
      webSocket.on('close', () => this.connections.delete(connection));
    });
  }

  /** Runs again what read one of the changed tables; without them, everything. */
  refresh(changed?: ReadonlySet<TableName>): void {
    this.ts += 1n;
    // A connection with no affected query still gets an empty Transition, which carries the new ts
    // to its client.
    for (const connection of this.connections) connection.refresh((watch) => readsFrom(watch, changed));
  }

  refreshFunction(name: string): void {
    for (const connection of this.connections) connection.refresh((watch) => watch.note.name === name);
  }

  /** A restarted backend must not answer with a number that the client has already passed. */
  observe(ts: bigint): void {
    // With the server at 1 and a client that has seen 40, ts becomes 40; a lower number changes
    // nothing.
    if (ts > this.ts) this.ts = ts;
  }

  get now(): bigint {
    return this.ts;
  }

  disconnect(): void {
    for (const webSocket of this.sockets.clients) webSocket.terminate();
  }

  close(): void {
    clearInterval(this.ping);
    this.disconnect();
    this.sockets.close();
  }
}

function readsFrom(watch: Watch, changed: ReadonlySet<TableName> | undefined): boolean {
  const { tablesRead } = watch;
  return !changed || !tablesRead || [...changed].some((table) => tablesRead.has(table));
}

class Connection {
  private client = '';
  private version: Version = { querySet: 0, identity: 0, ts: 0n };
  private readonly watches = new Map<number, Watch>();

  constructor(
    private readonly webSocket: WebSocket,
    private readonly server: SyncServer,
    private readonly calls: Calls,
    private readonly faults: Faults,
    private readonly journal: Journal,
  ) {
    webSocket.on('message', (data) => {
      try {
        // Whatever receive throws ends the connection, a timestamp of fewer than eight bytes as
        // well as broken JSON.
        this.receive(JSON.parse(String(data)) as ClientMessage);
      } catch (error) {
        this.send({ type: 'FatalError', error: `Unreadable message: ${error}` });
        webSocket.terminate();
      }
    });
    webSocket.on('error', () => webSocket.terminate());
  }

  send(message: Record<string, unknown>): void {
    // Delayed answers may come after the client has gone; they are dropped here.
    if (this.webSocket.readyState === this.webSocket.OPEN) this.webSocket.send(JSON.stringify(message));
  }

  refresh(concerns: (watch: Watch) => boolean): void {
    this.transition([...this.watches.values()].filter(concerns));
  }

  private receive(message: ClientMessage): void {
    switch (message.type) {
      case 'Connect':
        this.client = message.sessionId;
        if (message.maxObservedTimestamp) this.server.observe(decodeTs(message.maxObservedTimestamp));
        break;
      case 'ModifyQuerySet':
        // The whole set is changed first, then only the added queries run. A removal needs no
        // modification: the new querySet number confirms it.
        this.transition(
          message.modifications.flatMap((change) => this.changeQuery(change)),
          {
            querySet: message.newVersion,
          },
        );
        break;
      case 'Mutation':
        this.mutate(message.requestId, message.udfPath, message.args[0] ?? {});
        break;
      case 'Action':
        // Not awaited, so a slow action does not hold up the messages after it.
        void this.act(message.requestId, message.udfPath, message.args[0] ?? {});
        break;
      case 'Authenticate':
        // Workers are known by the session token among the arguments; there is no other identity.
        if (message.tokenType === 'None') this.transition([], { identity: message.baseVersion + 1 });
        else {
          const { baseVersion } = message;
          this.send({ type: 'AuthError', error: 'No auth provider', baseVersion, authUpdateAttempted: true });
        }
        break;
    }
  }

  private changeQuery(change: QueryChange): Watch[] {
    if (change.type === 'Remove') {
      this.watches.delete(change.queryId);
      return [];
    }
    const args = change.args[0] ?? {};
    const watch: Watch = {
      queryId: change.queryId,
      args,
      note: this.journal.note('query', change.udfPath, args),
      pageEnd: change.journal ?? null,
      tablesRead: null,
      sent: null,
    };
    this.watches.set(watch.queryId, watch);
    return [watch];
  }

  /** Runs these queries and tells the client of those whose answer is new to it, all at one moment. */
  private transition(watches: Watch[], next: Partial<Version> = {}): void {
    const modifications: object[] = [];
    const faulty: (() => void)[] = [];
    for (const watch of watches) {
      const meeting = this.faults.meet(watch.note.name);
      // run also stores the answer's text in watch.sent, which answerLater relies on.
      const modification = this.run(watch, meeting.fault);
      if (!modification) continue;
      if (meeting.fault) faulty.push(() => this.answerLater(watch, modification, meeting));
      else modifications.push(modification);
    }
    // The version step goes out at once, even when answers are held back; those that are delivered
    // follow in Transitions of their own.
    this.tell(modifications, next);
    for (const answer of faulty) answer();
  }

  private answerLater(watch: Watch, modification: object, meeting: Meeting): void {
    const answer = watch.sent;
    meeting.answer(() => {
      // Two checks keep a late answer from overwriting a newer state: the query may have been
      // removed or added anew under its id, or a later run may have produced another text.
      const isNewest = this.watches.get(watch.queryId) === watch && watch.sent === answer;
      if (isNewest) this.tell([modification]);
    });
    // The client does not get a dropped answer, so the text is forgotten and the next run sends
    // its answer even if it is the same.
    if (meeting.fault?.do === 'drop') watch.sent = null;
  }

  private run(watch: Watch, fault: Fault | null): object | null {
    const { outcome, tablesRead, journal } = this.calls.query(watch.note, watch.args, watch.pageEnd, fault);
    // Kept even when the answer is unchanged, since other data can lead a query to other tables.
    watch.tablesRead = tablesRead;
    watch.pageEnd = journal;
    const text = JSON.stringify(outcome);
    if (text === watch.sent) return null;
    watch.sent = text;
    const { queryId } = watch;
    return outcome.success
      ? { type: 'QueryUpdated', queryId, value: outcome.value, logLines: [], journal }
      : {
          type: 'QueryFailed',
          queryId,
          errorMessage: outcome.message,
          errorData: outcome.data,
          logLines: [],
          journal,
        };
  }

  private tell(modifications: object[], next: Partial<Version> = {}): void {
    const startVersion = this.version;
    // Each Transition starts at the version where the last one ended; a version set anywhere else
    // would break the chain that the client follows.
    this.version = { ...startVersion, ...next, ts: this.server.now };
    this.send({
      type: 'Transition',
      startVersion: encodeVersion(startVersion),
      endVersion: encodeVersion(this.version),
      modifications,
    });
  }

  private mutate(requestId: number, name: string, args: JSONValue): void {
    const meeting = this.faults.meet(name, args);
    if (this.isLost(meeting, 'mutation', name, args)) return;
    const outcome = this.calls.mutation(name, args, { client: this.client, id: requestId }, meeting.fault);
    // Both messages read the server's ts in the same turn, so the Transition ends at the very
    // number given in a successful response, and a delay holds back the two together.
    meeting.answer(() => {
      this.respond('MutationResponse', requestId, outcome);
      // The client shows a mutation's answer only when its queries have passed that moment.
      this.tell([]);
    });
  }

  private async act(requestId: number, name: string, args: JSONValue): Promise<void> {
    const meeting = this.faults.meet(name);
    if (this.isLost(meeting, 'action', name, args)) return;
    const outcome = await this.calls.action(name, args, meeting.fault);
    meeting.answer(() => this.respond('ActionResponse', requestId, outcome));
  }

  private isLost({ fault }: Meeting, kind: 'mutation' | 'action', name: string, args: JSONValue): boolean {
    // Only a drop that loses the request stops the call, and the journal then notes it here; with
    // any other fault the call goes ahead and is handed the fault.
    const lost = fault?.do === 'drop' && fault.lost === 'request';
    if (lost) this.journal.note(kind, name, args, 'fault: request lost');
    return lost;
  }

  private respond(type: string, requestId: number, outcome: Outcome): void {
    this.send(
      outcome.success
        ? { type, requestId, success: true, result: outcome.value, ts: encodeTs(this.server.now), logLines: [] }
        : { type, requestId, success: false, result: outcome.message, errorData: outcome.data, logLines: [] },
    );
  }
}

function encodeVersion({ querySet, identity, ts }: Version) {
  return { querySet, identity, ts: encodeTs(ts) };
}

/**
 * Eight bytes, lowest first, in base64: 1n becomes AQAAAAAAAAA=. decodeTs reads the same layout.
 */
function encodeTs(ts: bigint): string {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64LE(ts);
  return bytes.toString('base64');
}

function decodeTs(encoded: string): bigint {
  return Buffer.from(encoded, 'base64').readBigUInt64LE();
}
