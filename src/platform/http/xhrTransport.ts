/*
 * Carries one request over XMLHttpRequest. The head goes to `onHead` as soon as the headers are
 * in, and is answered once more with the body when loading ends. Upload progress goes to `onSent`,
 * from which `client.ts` counts its time limit anew.
 */
import type { Bodies, Transport } from './client';
import type { HttpHead, HttpRequest } from './http.types';

function headOf(xhr: XMLHttpRequest, askedUrl: string): HttpHead {
  const headers: Record<string, string> = {};
  for (const line of (xhr.getAllResponseHeaders() ?? '').split('\r\n')) {
    const colon = line.indexOf(':');
    // Splits at the first colon only, as values may hold more: `Date: Thu, 01 Jan 2026 00:00:00
    // GMT` keeps its whole time under `date`.
    if (colon > 0) headers[line.slice(0, colon).toLowerCase()] = line.slice(colon + 1).trim();
  }
  return { status: xhr.status, ok: xhr.status >= 200 && xhr.status < 300, url: xhr.responseURL || askedUrl, headers };
}

/** Android sends no body whose type is not named. */
function withContentType({ headers = {}, body }: HttpRequest): Record<string, string> {
  if (body === undefined || Object.keys(headers).some((name) => name.toLowerCase() === 'content-type')) return headers;
  return {
    ...headers,
    'Content-Type': typeof body === 'string' ? 'text/plain;charset=UTF-8' : 'application/octet-stream',
  };
}

/** The phone's `fetch` hands out a body that broke off as if it were whole. This reports the break. */
export const xhrTransport: Transport = (request, kind, onHead) =>
  new Promise((done, fail) => {
    const { method, url, body, signal, onSent } = request;
    // A throw in here rejects the promise. The listener below would never hear of an abort that
    // came earlier.
    if (signal.aborted) throw new Error('Aborted');
    const xhr = new XMLHttpRequest();
    xhr.open(method, url);
    xhr.responseType = kind === 'text' ? 'text' : 'arraybuffer';
    for (const [name, value] of Object.entries(withContentType(request))) xhr.setRequestHeader(name, value);
    xhr.onreadystatechange = () => {
      if (xhr.readyState === xhr.HEADERS_RECEIVED) onHead(headOf(xhr, url));
    };
    if (onSent) xhr.upload.onprogress = onSent;
    xhr.onload = () => {
      const content = kind === 'text' ? xhr.responseText : new Uint8Array(xhr.response ?? 0);
      done({ head: headOf(xhr, url), body: content as Bodies[typeof kind] });
    };
    xhr.onerror = () => fail(new Error('The connection failed'));
    xhr.ontimeout = () => fail(new Error('The connection timed out'));
    signal.addEventListener('abort', () => {
      // `xhr.abort()` leads to neither `onload` nor `onerror`, so without this the promise would
      // stay open for good.
      fail(new Error('Aborted'));
      xhr.abort();
    });
    xhr.send(body as XMLHttpRequestBodyInit | undefined);
  });
