/*
 * Describes encrypted voice notes and photos on their way to the server, and those cached from
 * conversations. Both share the sealed file's fields, and each adds its own identity and
 * bookkeeping.
 */
import type { PlainRecord } from '@/utils/plainData';
import type { OfficePayload, OfficeTime } from '@/utils/time';
import type { MobileAgentOutboxRow } from './outboxes';
import type { MobileAgentScope } from './scope';

export type MediaKind = 'voice' | 'photo';

/** A voice note or photo in an encrypted file. The database holds only this description. */
export interface SealedMediaFields {
  mediaKind: MediaKind;
  mimeType: string;
  encryptedFileUri: string;
  /**
   * Kept with each file, because the key alone does not tell how to open it. The nonce's length
   * depends on the algorithm too.
   */
  encryptionAlgorithm: 'aes-256-gcm-v1' | 'xchacha20-poly1305-v1';
  encryptionNonceHex: string;
  /**
   * The plain and the encrypted bytes have separate hashes and lengths. A receipt's `sha256`
   * compares with this one.
   */
  plaintextSha256: string;
  plaintextByteLength: number;
  ciphertextSha256: string;
  ciphertextByteLength: number;
}

/**
 * Has no `maxAttempts`, and accordingly its failure can only be permanent, never out of attempts
 * as with a worker's reply.
 */
export interface MediaManifest extends MobileAgentScope, SealedMediaFields, Omit<MobileAgentOutboxRow, 'maxAttempts'> {
  mediaId: string;
  clientMessageId: string;
  originSessionGeneration: number;
  threadId: string;
  replyToMessageId: string | null;
  metadata: PlainRecord;
  occurredAt: number;
  failureDisposition: 'permanent' | null;
  serverMessageId: string | null;
  serverReceiptId: string | null;
  serverReceiptStatus: MediaReceipt['status'] | null;
  serverAcceptedAt: number | null;
}

export interface NewMediaManifest extends SealedMediaFields {
  scope: MobileAgentScope;
  mediaId: string;
  clientMessageId: string;
  threadId: string;
  replyToMessageId?: string | null;
  metadata: OfficePayload;
  occurredAt: OfficeTime;
}

export interface MediaReceipt {
  receiptId: string;
  mediaId: string;
  messageId: string;
  /** Of the plain media. */
  sha256: string;
  status: 'delivered' | 'duplicate';
  acceptedAt: number;
}

/**
 * A cached file is identified by message within the full scope, session generation included.
 */
export interface ConversationMediaCacheIdentity extends MobileAgentScope {
  messageId: string;
}

export interface ConversationMediaCacheEntry extends ConversationMediaCacheIdentity, SealedMediaFields {
  cachedAt: number;
  lastAccessedAt: number;
}
