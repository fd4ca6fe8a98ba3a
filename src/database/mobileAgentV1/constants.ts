/*
 * Fixes the names, versions, limits and retention values that the mobile agent's database code
 * shares.
 */
import { MOBILE_AGENT_ENCRYPTION_PROFILE } from '../encryptedDatabaseOpener/profile';

/**
 * Taken from the encryption profile, so the opener and the manifest name the same file.
 */
export const MOBILE_AGENT_V1_DB_NAME = MOBILE_AGENT_ENCRYPTION_PROFILE.databaseName;
/**
 * The migration chain must end at exactly this number, or the client refuses to open.
 */
export const MOBILE_AGENT_V1_SCHEMA_VERSION = 6;
/**
 * Thirty days in milliseconds.
 */
export const MOBILE_AGENT_V1_CONTENT_RETENTION_MS = 30 * 24 * 3_600_000;
/** What retention leaves of a message's text. */
export const BLANKED_BODY = '[șters conform politicii de retenție]';
export const MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM = 'aes-256-gcm-v1';
/** Earlier versions have sealed with it. */
export const EARLIER_MEDIA_ENCRYPTION_ALGORITHM = 'xchacha20-poly1305-v1';

export const MAX_WORKER_REPLY_BODY_CHARS = 4000;
export const MAX_WORKER_REPLY_CONTEXT_CHARS = 16_384;
export const MAX_ACTIVE_WORKER_REPLIES_PER_SCOPE = 1600;
export const MAX_TOTAL_WORKER_REPLIES_PER_SCOPE = 2000;
