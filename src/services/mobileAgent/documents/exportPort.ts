/*
 * Takes a signed PDF out of the app to a place the worker picks, and can prove the saved copy.
 * selectDestination yields a content address, write fills it, and verify reads the document back
 * and compares its length and SHA-256. SignedPdfExportPort states what an export needs, and
 * exportPortOfThisPhone meets it with the platform modules. openSavedSignedPdf shows a saved copy
 * later and takes content addresses only.
 */
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { savedFiles } from '#platform/savedFiles';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { demand } from '@/utils/importValues';
import { sleep } from '@/utils/timeLimit';
import { PDF_MIME_TYPE } from './content';

/**
 * With the pause below, a size that stays empty is given up after 20 more readings, about two
 * seconds of waiting.
 */
const SIZE_READINGS = 20;
const SIZE_PAUSE_MS = 100;

export interface SignedPdfExportPort {
  /** Only false stops an export. */
  isOnline(): Promise<boolean | null>;
  /** Null when the worker chose nothing. */
  selectDestination(fileName: string): Promise<string | null>;
  write(uri: string, bytes: Uint8Array): Promise<void>;
  read(uri: string, byteLength: number): Promise<Uint8Array>;
  verify(uri: string, byteLength: number, sha256: string): Promise<boolean>;
  /**
   * Optional, and exportPortOfThisPhone has none, so a caller must test for it first.
   */
  finish?(uri: string): Promise<void>;
  remove(uri: string): Promise<void>;
  sha256(bytes: Uint8Array): Promise<string>;
  availableBytes(): Promise<number>;
}

const demandContentAddress = (uri: string) =>
  demand(uri.startsWith('content://'), 'document_pdf_destination_unavailable');

/** Another application keeps the file, and may tell its size only a moment after it was written. */
async function read(uri: string, byteLength: number): Promise<Uint8Array> {
  let size = await savedFiles.size(uri);
  // Only a size of null or 0 is waited for. Another wrong size ends the loop at once and fails the
  // check below.
  for (let reading = 0; !size && reading < SIZE_READINGS; reading += 1) {
    await sleep(SIZE_PAUSE_MS);
    size = await savedFiles.size(uri);
  }
  demand(size === byteLength, 'document_pdf_saved_copy_invalid');
  return savedFiles.read(uri);
}

export const exportPortOfThisPhone: SignedPdfExportPort = {
  isOnline: phoneIsOnline,
  async selectDestination(fileName) {
    const uri = await savedFiles.create(fileName, PDF_MIME_TYPE).catch((cause: unknown) => {
      throw new Error('document_pdf_destination_unavailable', { cause });
    });
    if (uri !== null) demandContentAddress(uri);
    return uri;
  },
  write: (uri, bytes) => savedFiles.write(uri, bytes),
  read,
  // A wrong size rejects inside read, while right-sized but different bytes answer false, so a
  // caller has to handle both.
  async verify(uri, byteLength, sha256) {
    const bytes = await read(uri, byteLength);
    return bytes.length === byteLength && (await crypto.sha256(bytes)) === sha256;
  },
  remove: (uri) => savedFiles.remove(uri),
  sha256: (bytes) => crypto.sha256(bytes),
  availableBytes: () => files.availableBytes(),
};

export async function openSavedSignedPdf(uri: string): Promise<void> {
  demandContentAddress(uri);
  await savedFiles.view(uri, PDF_MIME_TYPE);
}
