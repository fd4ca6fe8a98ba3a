import { type HttpResponse, http } from '#platform/http';
import { resolveConvexHttpUrl } from '@/config/convexRuntime';
import { attempt } from '@/utils/attempt';

export const REQUEST_LIMIT_MS = 4000;

export function backendOrigin(): string | null {
  return attempt(() => resolveConvexHttpUrl().convexUrl) || null;
}

/** Asks as the worker; rejects when no answer came in time, or the session was refused. */
export async function fetchWithTimeout(url: string, sessionToken: string): Promise<HttpResponse> {
  const headers = { Authorization: `Bearer ${sessionToken}`, 'Content-Type': 'application/json' };
  const response = await http.request({ method: 'GET', url, headers, timeoutMs: REQUEST_LIMIT_MS });
  if (response.status === 401) throw new Error('invalid_session');
  return response;
}
