import { dualWriteStorage } from '@/database/dualWriteStorage';

export interface PointerPlace {
  read(): Promise<string | null>;
  write(text: string): Promise<void>;
  remove(): Promise<void>;
}

/** The pointer is the only record of an open visit there, and so is kept in more than one place. */
export function inSeveralPlaces(key: string, single: PointerPlace): PointerPlace {
  return {
    read: async () => (await attemptAll((storage) => storage.getItem(key))) ?? (await single.read()),
    async write(text) {
      const isWritten = await attemptAll(async (storage) => {
        await storage.setItem(key, text);
        return true;
      });
      if (!isWritten) await single.write(text);
    },
    async remove() {
      await attemptAll((storage) => storage.removeItem(key));
      await single.remove();
    },
  };
}

async function attemptAll<T>(use: (storage: typeof dualWriteStorage) => Promise<T>): Promise<T | undefined> {
  try {
    await dualWriteStorage.initialize();
    return await use(dualWriteStorage);
  } catch {
    return undefined;
  }
}
