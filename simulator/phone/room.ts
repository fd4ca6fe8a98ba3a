import { mkdirSync, rmSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Keep } from './parts';

/** The free room of the phone's storage, and the cache that Android empties for more. */
export function createRoom(keep: Keep, folder: string) {
  const freeBytes = keep<number | null>('freeBytes', null);
  const cache = join(folder, 'cache');
  mkdirSync(cache, { recursive: true });
  const availableBytes = (): number => {
    if (freeBytes.value !== null) return freeBytes.value;
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  };
  const service: PhoneServices['storage'] = { availableBytes: async () => availableBytes() };
  return {
    service,
    availableBytes,
    control: {
      freeBytes: () => freeBytes.value,
      /** What the phone reports; null for this computer's own figure. Writes fail by `setFaults` only. */
      setFreeBytes: (bytes: number | null) => freeBytes.set(bytes),
      clearCache() {
        rmSync(cache, { recursive: true, force: true });
        mkdirSync(cache);
      },
    },
  };
}
