/*
 * Sends one request as JSON and hands back the status with the parsed body, leaving it to the
 * caller to judge them. A refusal by the server is therefore an ordinary answer here.
 */
import { http } from '#platform/http';
import { ANSWER_LIMIT_MS } from '@/services/foundation/silence';
import { attempt } from '@/utils/attempt';

export interface ServerAnswer {
  status: number;
  ok: boolean;
  /** Null when the answer is empty, undefined when it is not JSON. */
  body: unknown;
}

interface ServerRequest {
  url: string;
  sessionToken?: string | null;
  headers?: Record<string, string>;
  /** Without one the request only asks. */
  body?: object;
  timeoutMs?: number;
}

export async function askServer(request: ServerRequest): Promise<ServerAnswer> {
  const { url, sessionToken, headers, body, timeoutMs = ANSWER_LIMIT_MS } = request;
  // The caller's headers are spread last, so they replace the defaults of the same name.
  const response = await http.request({
    method: body ? 'POST' : 'GET',
    url,
    headers: {
      ...(body && { 'Content-Type': 'application/json' }),
      ...(sessionToken && { Authorization: `Bearer ${sessionToken}` }),
      ...headers,
    },
    body: body && JSON.stringify(body),
    timeoutMs,
  });
  const { status, ok, text } = response;
  // Text of nothing but white space counts as empty and gives null.
  return { status, ok, body: text.trim() ? attempt(() => JSON.parse(text)) : null };
}
