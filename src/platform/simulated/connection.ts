import type { Transport } from '../http/client';
import type { NetworkState } from '../network/network.types';
import type { WebSocketConstructor } from '../webSocket/webSocket.types';

/**
 * The application takes media from HTTPS addresses only, and the development backend speaks plain HTTP.
 * The simulated phone leads this name, which nobody can own, to that backend.
 */
export const STORAGE_ORIGIN = 'https://storage.orvanta.invalid';

/** What the application has asked for and not been answered yet, and since when. */
const requests = new Map<AbortController, number>();
const calls = new Map<string, number>();
/** An answer can be lost: nobody waits for ever. */
const LONGEST_WAIT_MS = 2_000;
let isCut = false;
let hasLostSocket = false;
const cutListeners = new Set<() => void>();

/** The simulated phone's network switch holds for every connection of the application. */
export function followPhoneNetwork({ isConnected }: NetworkState): void {
  isCut = isConnected === false;
  if (isCut) for (const listener of [...cutListeners]) listener();
}

/**
 * Whoever moves the time must not use up, in one moment, the time limit of a request that is under way, or of a question
 * to the phone itself.
 */
export const awaitsAnswers = (questions: readonly number[] = []): boolean =>
  [...requests.values(), ...calls.values(), ...questions].some((since) => performance.now() - since < LONGEST_WAIT_MS);

/** The backend's client lets real time pass before it connects anew, and skipped time does not shorten that. */
export const isReconnecting = (): boolean => hasLostSocket && !isCut;

function whenCut(listener: () => void): () => void {
  if (isCut) listener();
  cutListeners.add(listener);
  return () => cutListeners.delete(listener);
}

export const overPhoneNetwork =
  (transport: Transport, backendAddress: () => string | undefined): Transport =>
  async (request, kind, onHead) => {
    const abort = new AbortController();
    const cancel = () => abort.abort();
    if (request.signal.aborted) cancel();
    request.signal.addEventListener('abort', cancel);
    const stop = whenCut(cancel);
    const isStorage = request.url.startsWith(`${STORAGE_ORIGIN}/`);
    const url = isStorage ? backendAddress() + request.url.slice(STORAGE_ORIGIN.length) : request.url;
    requests.set(abort, performance.now());
    try {
      return await transport({ ...request, url, signal: abort.signal }, kind, onHead);
    } finally {
      requests.delete(abort);
      stop();
    }
  };

/** A change and its answer have the same number. So have the queries that are added and the first state that holds them. */
function callIn(message: unknown): string | null {
  const { requestId, newVersion, endVersion } = JSON.parse(String(message));
  if (requestId !== undefined) return `call ${requestId}`;
  const queries = newVersion ?? endVersion?.querySet;
  return queries === undefined ? null : `queries ${queries}`;
}

export const socketOverPhoneNetwork = (Socket: WebSocketConstructor): WebSocketConstructor =>
  class extends Socket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      const stop = whenCut(() => this.close());
      this.addEventListener('open', () => {
        hasLostSocket = false;
      });
      this.addEventListener('message', ({ data }) => calls.delete(callIn(data) ?? ''));
      this.addEventListener('close', () => {
        stop();
        calls.clear();
        hasLostSocket = true;
      });
    }

    override send(message: Parameters<WebSocket['send']>[0]): void {
      const call = callIn(message);
      if (call) calls.set(call, performance.now());
      super.send(message);
    }
  };
