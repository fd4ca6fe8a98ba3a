/*
 * Sends one request through `fetch` and reads the whole body as text. The time limit and the
 * caller's signal both act through one AbortController, and whatever fails leaves as one of three
 * fixed texts with the original error as its cause.
 */
import type { HttpClient } from './http.types';

const DEFAULT_TIMEOUT_MS = 30_000;

/** One client over the standard `fetch`, whose failure texts differ from engine to engine. */
export const fetchClient: HttpClient = {
  async request({ method, url, headers, body, timeoutMs = DEFAULT_TIMEOUT_MS, signal }) {
    const abort = new AbortController();
    let elapsed = false;
    const limit = setTimeout(() => {
      elapsed = true;
      abort.abort();
    }, timeoutMs);
    const cancel = () => abort.abort();
    // A signal that has already aborted fires no event, so the listener below would miss it.
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel);
    try {
      const response = await fetch(url, { method, headers, body: body as BodyInit | undefined, signal: abort.signal });
      const text = await response.text();
      const received: Record<string, string> = {};
      response.headers.forEach((value, name) => {
        received[name.toLowerCase()] = value;
      });
      return { status: response.status, ok: response.ok, url: response.url || url, headers: received, text };
    } catch (cause) {
      throw new Error(elapsed ? 'Request timeout' : signal?.aborted ? 'Request cancelled' : 'Network request failed', {
        cause,
      });
    } finally {
      // Cleared only now, so that the limit covers the body too.
      clearTimeout(limit);
      signal?.removeEventListener('abort', cancel);
    }
  },
};
