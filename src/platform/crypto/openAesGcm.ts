import { type AesGcmParameters, crypto } from '#platform/crypto';
import { portableCiphers } from './portableCiphers';

/**
 * Undefined for what is damaged, and given up for it. The phone's own cipher may also fail for want of memory: so nothing
 * is called damaged before the other one has looked at it.
 */
export const openAesGcm = (sealed: Uint8Array, parameters: AesGcmParameters): Promise<Uint8Array | undefined> =>
  crypto
    .decryptAesGcm(sealed, parameters)
    .catch(() => portableCiphers.decryptAesGcm(sealed, parameters))
    .catch(() => undefined);
