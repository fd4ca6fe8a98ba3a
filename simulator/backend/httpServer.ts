/*
 * Listens on the loopback address and leads each request along one path: origin check, headers for
 * pages, reading the body, then dispatch by method and path. Storage requests and HTTP actions run
 * through act, where a planned fault can replace, lose or cut the answer and the journal gets its
 * entry. Controls and single calls branch off before that. Socket upgrades take a separate way to
 * the sync server, under the same origin check.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { type AddressInfo, isIP } from 'node:net';
import type { Controls } from './controls';
import { isRecord } from './define';
import type { Fault, Faults } from './faults';
import type { HttpAction, HttpAnswer } from './http/action';
import type { Journal, JournalEntry } from './journal';
import type { SingleCalls } from './singleCalls';
import type { StorageActions } from './storage/requests';
import type { Store } from './store';
import type { SyncServer } from './sync';

interface Parts {
  store: Store;
  faults: Faults;
  journal: Journal;
  sync: SyncServer;
  singleCalls: SingleCalls;
  controls: Controls;
  actions: Readonly<Record<string, HttpAction>>;
  storageActions: StorageActions;
  pageOrigins: readonly string[];
  now(): number;
}

const LOOPBACK = '127.0.0.1';
/**
 * 16,777,216 bytes. A body of exactly this size is still read, one byte more makes it unreadable.
 */
const LARGEST_BODY = 16 * 1024 * 1024;
const CONTROL_PATH = '/control/';

/** Serves the client's socket and its single calls, the HTTP actions, the object storage and the controls at one address of this machine. */
export class BackendHttpServer {
  private readonly server: Server;

  constructor(private readonly parts: Parts) {
    this.server = createServer((request, response) => void this.serve(request, response));
    this.server.on('upgrade', (request, socket, head) => {
      // The pattern covers the whole URL: /api/1.0/sync matches, while /api/sync or an added query
      // string does not, and the socket is destroyed.
      const isSync = /^\/api\/[^/]+\/sync$/.test(request.url ?? '');
      if (isSync && this.isWelcome(request)) parts.sync.accept(request, socket, head);
      else socket.destroy();
    });
  }

  listen(port: number): Promise<void> {
    return new Promise((resolve, reject) => {
      // A port that is already taken is reported as an error event, not thrown, so the promise has
      // to reject from here.
      this.server.once('error', reject);
      this.server.listen(port, LOOPBACK, () => resolve());
    });
  }

  get address(): string {
    // Works only while the server is listening, because before that there is no port to read. With
    // port 0 this gives the one the system picked.
    return `http://${LOOPBACK}:${(this.server.address() as AddressInfo).port}`;
  }

  close(): Promise<void> {
    return new Promise((resolve) => {
      this.server.close(() => resolve());
      // Open keep-alive connections would otherwise hold back the callback of close. Upgraded
      // sockets are not covered by this call.
      this.server.closeAllConnections();
    });
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Set by hand so that Node does not add the real time: the phone compares its clock with this
    // header.
    response.setHeader('Date', new Date(this.parts.now()).toUTCString());
    response.setHeader('X-Content-Type-Options', 'nosniff');
    if (!this.isWelcome(request)) return send(response, { status: 403, body: { error: 'foreign_origin' } });
    this.allowPage(request, response);
    if (request.method === 'OPTIONS') return send(response, { status: 204, body: '' });

    const url = new URL(request.url ?? '/', this.address);
    const name = `${request.method} ${url.pathname}`;
    const { actions, storageActions, singleCalls, store, now } = this.parts;
    const { headers } = request;
    const bytes = await readBytes(request);
    // Storage gets the raw bytes, so it has to be served before the body is parsed as JSON.
    if (bytes && Object.hasOwn(storageActions, name)) {
      const work = () => storageActions[name]!({ url, headers, bytes });
      return this.act(request, response, url, { byteLength: bytes.length }, work);
    }

    // An empty buffer is still truthy and becomes an empty record. Null stands for a body that
    // could not be read or parsed.
    const body = bytes && recordIn(bytes);
    if (body === null) return send(response, { status: 400, body: { error: 'unreadable_body' } });
    // Controls do not go through act, so a planned fault for a path cannot block the panel.
    if (url.pathname.startsWith(CONTROL_PATH)) return send(response, await this.control(request, url, body));
    if (singleCalls.serves(name)) return singleCalls.serve(name, body, (answer) => send(response, answer));
    this.act(request, response, url, body, () => {
      // Looked up inside the work, so that unknown actions are journalled too and can meet a
      // fault.
      if (!Object.hasOwn(actions, name)) return { status: 404, body: { error: 'no_such_action' } };
      const address = `http://${headers.host}`;
      return store.transact((db) =>
        actions[name]!({ db, now: now(), address, query: url.searchParams, headers, body }),
      );
    });
  }

  /** Does the work of a request, with its entry in the journal and with the fault that it meets. */
  private act(
    request: IncomingMessage,
    response: ServerResponse,
    url: URL,
    noted: object,
    work: () => HttpAnswer,
  ): void {
    const { fault, answer } = this.parts.faults.meet(url.pathname);
    const note = this.parts.journal.note('http', `${request.method} ${url.pathname}`, noted);
    // A lost request never runs. With any other drop the work does run and its writes stay, but
    // the socket is destroyed before the phone hears of it.
    const isLost = fault?.do === 'drop' && fault.lost === 'request';
    const result = isLost ? null : (insteadOfRunning(fault) ?? run(work, note));
    // Replaces whatever outcome run has noted, so a fault shows up even when the work succeeded.
    if (fault) note.outcome = `fault: ${fault.do}`;
    if (fault?.do === 'drop') request.socket.destroy();
    if (result) answer(() => send(response, result, fault?.do === 'cut'));
  }

  /** The panel's operations, under their names in `Controls`. */
  private async control(request: IncomingMessage, url: URL, body: Record<string, unknown>): Promise<HttpAnswer> {
    const name = url.pathname.slice(CONTROL_PATH.length);
    const { controls } = this.parts;
    // A foreign page cannot send this content type without asking first, and is then refused.
    const isDeliberate = request.method === 'POST' && request.headers['content-type']?.startsWith('application/json');
    if (!isDeliberate) return { status: 405, body: { error: 'POST JSON to the controls' } };
    // Looks at own members only, so a path such as /control/constructor finds nothing.
    if (!Object.hasOwn(controls, name)) return { status: 404, body: { error: 'no_such_control' } };
    try {
      const operation = controls[name as keyof Controls] as (argument: unknown) => unknown;
      // JSON leaves out undefined members. Null keeps value in the answer of an operation that
      // returns nothing.
      return { body: { value: (await operation(body)) ?? null } };
    } catch (error) {
      return { status: 400, body: { error: error instanceof Error ? error.message : String(error) } };
    }
  }

  /**
   * From no page but ours. A page can give its own name this machine's address and would then count as ours,
   * so only "localhost" and bare addresses are served (an emulator knows this machine by another one).
   */
  private isWelcome({ headers: { host = '', origin } }: IncomingMessage): boolean {
    const name = host.replace(/:\d+$/, '');
    if (name !== 'localhost' && !isIP(name)) return false;
    // Native clients send no origin and pass. A page passes when it was served from this same host
    // or is listed.
    return !origin || origin === `http://${host}` || this.parts.pageOrigins.includes(origin);
  }

  private allowPage(request: IncomingMessage, response: ServerResponse): void {
    const { origin } = request.headers;
    if (!origin) return;
    // The origin is echoed, which is sound only because isWelcome has already accepted it. Vary
    // keeps a cache from giving one page's answer to another.
    response.setHeader('Access-Control-Allow-Origin', origin);
    response.setHeader('Vary', 'Origin');
    response.setHeader('Access-Control-Expose-Headers', 'Date');
    response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT');
    response.setHeader('Access-Control-Max-Age', '600');
    const asked = request.headers['access-control-request-headers'];
    if (asked) response.setHeader('Access-Control-Allow-Headers', asked);
  }
}

/**
 * Null means that the work runs as usual. That holds for drop and cut as well, which only affect
 * the sending.
 */
function insteadOfRunning(fault: Fault | null): HttpAnswer | null {
  switch (fault?.do) {
    case 'answer':
      return { status: fault.status ?? 200, body: fault.body };
    case 'fail':
      return { status: 500, body: fault.data ?? { error: fault.message ?? 'server_error' } };
    case 'hide':
      return { status: 404, body: { error: 'no_such_action' } };
    default:
      return null;
  }
}

function run(work: () => HttpAnswer, note: JournalEntry): HttpAnswer {
  try {
    const result = work();
    const { status = 200, body } = result;
    // An error in the body comes first, then a status from 400 up. A refusal with invalid_choice
    // is noted as "refused: invalid_choice", a plain text 404 as "refused: 404".
    const code = (isRecord(body) && body.error) || (status >= 400 && status);
    if (code) note.outcome = `refused: ${code}`;
    return result;
  } catch (error) {
    // The stack goes into the journal only, and the caller learns no more than server_error.
    note.outcome = `crashed: ${error instanceof Error ? error.stack : error}`;
    return { status: 500, body: { error: 'server_error' } };
  }
}

function send(response: ServerResponse, { status = 200, body, contentType }: HttpAnswer, isCut = false): void {
  const isText = typeof body === 'string';
  // JSON.stringify gives undefined for an undefined body, which Buffer.from would reject.
  const bytes = Buffer.isBuffer(body) ? body : Buffer.from(isText ? body : (JSON.stringify(body) ?? ''));
  response.setHeader('Content-Type', contentType ?? (isText ? 'text/plain; charset=utf-8' : 'application/json'));
  // A worker's drawing is opened from here: whatever it holds must not run.
  response.setHeader('Content-Security-Policy', "default-src 'none'; sandbox");
  response.setHeader('Content-Length', bytes.length);
  response.writeHead(status);
  // The length header already promises all bytes. Of 101 only 50 are written before the connection
  // is destroyed, so the client sees an answer that breaks off.
  if (isCut) response.write(bytes.subarray(0, bytes.length >> 1), () => response.destroy());
  else response.end(bytes);
}

/** Null when it is too large or breaks off. */
async function readBytes(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request as AsyncIterable<Buffer>) {
      size += chunk.length;
      if (size > LARGEST_BODY) return null;
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  } catch {
    return null;
  }
}

/** The JSON record that was sent, an empty one when nothing was, or null. */
function recordIn(bytes: Buffer): Record<string, unknown> | null {
  try {
    const body: unknown = bytes.length > 0 ? JSON.parse(bytes.toString('utf8')) : {};
    return isRecord(body) ? body : null;
  } catch {
    return null;
  }
}
