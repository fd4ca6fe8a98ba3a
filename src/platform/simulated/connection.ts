import type { HttpClient } from '../http/http.types';
import type { NetworkState } from '../network/network.types';
import type { WebSocketConstructor } from '../webSocket/webSocket.types';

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

export const overPhoneNetwork = (client: HttpClient): HttpClient => ({
  async request(request) {
    const abort = new AbortController();
    let wasCut = false;
    const cancel = () => abort.abort();
    if (request.signal?.aborted) cancel();
    request.signal?.addEventListener('abort', cancel);
    const stop = whenCut(() => {
      wasCut = true;
      cancel();
    });
    try {
      return await client.request({ ...request, signal: abort.signal });
    } catch (error) {
      throw wasCut ? new Error('Network request failed', { cause: error }) : error;
    } finally {
      stop();
      request.signal?.removeEventListener('abort', cancel);
    }
  },
});

export const socketOverPhoneNetwork = (Socket: WebSocketConstructor): WebSocketConstructor =>
  class extends Socket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      const stop = whenCut(() => this.close());
      this.addEventListener('close', stop);
    }
  };
