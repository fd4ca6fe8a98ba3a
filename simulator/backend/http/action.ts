import type { IncomingHttpHeaders } from 'node:http';
import { isRecord } from '../define';
import type { Writer } from '../store';

export interface HttpRequest {
  db: Writer;
  now: number;
  /** Where the caller found the backend, for links that he is to follow. */
  address: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: Record<string, unknown>;
}

export interface HttpAnswer {
  status?: number;
  /** A record is sent as JSON; a text and bytes are sent as they are. */
  body: unknown;
  contentType?: string;
}

export type HttpAction = (request: HttpRequest) => HttpAnswer;

export function bearerToken(request: HttpRequest): string {
  return /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1]?.trim() ?? '';
}

export function textOf(record: unknown, field: string): string {
  const value = isRecord(record) ? record[field] : undefined;
  return typeof value === 'string' ? value.trim() : '';
}
