import type { HttpBytesRequest, HttpClient, HttpHead, HttpRequest } from './http.types';

const DEFAULT_TIMEOUT_MS = 30_000;

export interface Bodies {
  text: string;
  bytes: Uint8Array;
}

export interface CarriedRequest extends Omit<HttpRequest, 'timeoutMs'> {
  signal: AbortSignal;
  /** For whoever can tell that a part of the body has left. */
  onSent?(): void;
}

/** Carries one request and tells the answer's head before its body. It rejects when the signal ends it. */
export type Transport = <Kind extends keyof Bodies>(
  request: CarriedRequest,
  kind: Kind,
  onHead: (head: HttpHead) => void,
) => Promise<{ head: HttpHead; body: Bodies[Kind] }>;

/** Time limits and failure texts, which differ from engine to engine, are the same over every transport. */
export function createHttpClient(transport: Transport): HttpClient {
  async function exchange<Kind extends keyof Bodies>(kind: Kind, asked: HttpBytesRequest) {
    const { timeoutMs = DEFAULT_TIMEOUT_MS, expectedLength, signal, ...request } = asked;
    const abort = new AbortController();
    let ownReason: string | null = null;
    const end = (reason: string) => {
      ownReason ??= reason;
      abort.abort();
    };
    const cancel = () => end('Request cancelled');
    const checkLength = ({ ok, headers }: HttpHead) => {
      const announced = headers['content-length'];
      if (!ok || expectedLength === undefined || announced === undefined) return;
      if (Number(announced) !== expectedLength) end('Unexpected content length');
    };
    let limit: ReturnType<typeof setTimeout> | undefined;
    const onSent = () => {
      clearTimeout(limit);
      limit = setTimeout(() => end('Request timeout'), timeoutMs);
    };
    onSent();
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel);
    try {
      const answer = await transport({ ...request, signal: abort.signal, onSent }, kind, checkLength);
      // A short body may have arrived with its head, before the refusal could stop it.
      if (ownReason) throw new Error(ownReason);
      return answer;
    } catch (cause) {
      throw new Error(ownReason ?? 'Network request failed', { cause });
    } finally {
      clearTimeout(limit);
      signal?.removeEventListener('abort', cancel);
    }
  }

  return {
    async request(request) {
      const { head, body } = await exchange('text', request);
      return { ...head, text: body };
    },
    async requestBytes(request) {
      const { head, body } = await exchange('bytes', request);
      return { ...head, bytes: body };
    },
  };
}
