import { mkdirSync, rmSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { join } from 'node:path';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Keep } from './parts';

/** The free room of the phone's storage, and the cache that Android empties for more. */
export function createRoom(keep: Keep, folder: string) {
  const freeBytes = keep<number | null>('freeBytes', null);
  const cache = join(folder, 'cache');
  mkdirSync(cache, { recursive: true });
  const service: PhoneServices['storage'] = {
    async availableBytes() {
      if (freeBytes.value !== null) return freeBytes.value;
      const { bavail, bsize } = await statfs(folder);
      return bavail * bsize;
    },
  };
  return {
    service,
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
