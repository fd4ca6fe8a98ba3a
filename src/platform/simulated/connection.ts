import type { Transport } from '../http/client';
import type { NetworkState } from '../network/network.types';
import type { WebSocketConstructor } from '../webSocket/webSocket.types';

/**
 * The application takes media from HTTPS addresses only, and the development backend speaks plain HTTP.
 * The simulated phone leads this name, which nobody can own, to that backend.
 */
export const STORAGE_ORIGIN = 'https://storage.orvanta.invalid';

let isCut = false;
const cutListeners = new Set<() => void>();

/** The simulated phone's network switch holds for every connection of the application. */
export function followPhoneNetwork({ isConnected }: NetworkState): void {
  isCut = isConnected === false;
  if (isCut) for (const listener of [...cutListeners]) listener();
}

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
    try {
      return await transport({ ...request, url, signal: abort.signal }, kind, onHead);
    } finally {
      stop();
    }
  };

export const socketOverPhoneNetwork = (Socket: WebSocketConstructor): WebSocketConstructor =>
  class extends Socket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      const stop = whenCut(() => this.close());
      this.addEventListener('close', stop);
    }
  };
