import { demand } from '@/utils/importValues';
import { finiteOrNull, type PlainRecord } from '@/utils/plainData';
import { withTimeLimit } from '@/utils/timeLimit';
import { type FreeSpace, MOBILE_AGENT_MEDIA_ATTENDANCE_RESERVE_BYTES } from '../media/limits';

export const WORKER_PDF_CHUNK_BYTES = 4 * 1024 * 1024;

const PDF_HEADER = '%PDF-';
const NETWORK_LIMIT_MS = 30_000;

export const inTime = <T>(call: Promise<T>) => withTimeLimit(call, NETWORK_LIMIT_MS, 'document_pdf_network_timeout');

/** A PDF never takes the room that attendance needs. A phone that cannot tell counts as full. */
export async function demandRoom(freeSpace: FreeSpace, byteLength: number): Promise<void> {
  const free = await (async () => freeSpace())().catch(() => null);
  const needed = MOBILE_AGENT_MEDIA_ATTENDANCE_RESERVE_BYTES + byteLength;
  demand((finiteOrNull(free) ?? 0) >= needed, 'document_pdf_space_unavailable');
}

export const hasPdfHeader = (bytes: Uint8Array) =>
  String.fromCharCode(...bytes.subarray(0, PDF_HEADER.length)) === PDF_HEADER;

/** Null for what is not binary data. */
export function bytesOf(value: unknown): Uint8Array | null {
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return Object.prototype.toString.call(value) === '[object ArrayBuffer]' ? new Uint8Array(value as ArrayBuffer) : null;
}

/** The bytes of a chunk that is exactly the one at this offset of a file of this length; else null. */
export function bytesOfChunk(chunk: PlainRecord, offset: number, total: number): Uint8Array | null {
  const end = Math.min(offset + WORKER_PDF_CHUNK_BYTES, total);
  const bytes = bytesOf(chunk.bytes);
  const fits =
    bytes?.length === end - offset &&
    chunk.byteLength === bytes.length &&
    chunk.offset === offset &&
    chunk.nextOffset === (end === total ? null : end) &&
    chunk.totalByteLength === total;
  return fits ? bytes : null;
}
