import type { MobileAgentWorker, SealedMediaFields } from '@/database/mobileAgentV1';
import type { MobileAgentMediaVault, SealedMedia } from './vault';

/** A seal by the names that the database gives it. */
export function sealedFields({ algorithm, nonceHex, ...rest }: SealedMedia) {
  return { ...rest, encryptionAlgorithm: algorithm, encryptionNonceHex: nonceHex };
}

export function openRow(vault: MobileAgentMediaVault, mediaId: string, row: SealedMediaFields & MobileAgentWorker) {
  return vault.open({ ...row, mediaId, algorithm: row.encryptionAlgorithm, nonceHex: row.encryptionNonceHex });
}

/** A file that stays behind takes room, and fails nothing. */
export const discard = (vault: MobileAgentMediaVault, uri: string) => vault.remove(uri).catch(() => undefined);
