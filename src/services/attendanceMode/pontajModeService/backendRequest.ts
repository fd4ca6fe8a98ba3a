import { type HttpResponse, http } from '#platform/http';
import { resolveConvexHttpUrl } from '@/config/convexRuntime';
import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { trimmedOrNull } from '@/utils/plainData';

export const REQUEST_LIMIT_MS = 4000;

export function backendOrigin(): string | null {
  return attempt(() => resolveConvexHttpUrl().convexUrl) || null;
}

export function currentSessionToken(): string | null {
  return trimmedOrNull(useAuthStore.getState().sessionToken);
}

/** Asks as the worker; rejects when no answer came in time. */
export function fetchWithTimeout(
  url: string,
  sessionToken: string,
  timeoutMs = REQUEST_LIMIT_MS,
): Promise<HttpResponse> {
  const headers = { Authorization: `Bearer ${sessionToken}`, 'Content-Type': 'application/json' };
  return http.request({ method: 'GET', url, headers, timeoutMs });
}
