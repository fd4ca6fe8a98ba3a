import type { SecureStore, SecureStoreOptions } from '#platform/secureStore';
import { sleep } from './timeLimit';

/** A keystore that has stumbled is back by then. */
const KEYSTORE_PAUSE_MS = 1000;

/**
 * A key without which the phone's own files are lost. Android's secure store forgets an entry that its keystore could
 * not open, even if only for a moment. So this one lies there twice, each under a key of the keystore's own.
 */
export function lastingSecret(secureStore: SecureStore, name: string, service?: string) {
  const place = (key: string, options: SecureStoreOptions) => ({
    read: () => secureStore.getItem(key, options),
    write: (value: string) => secureStore.setItem(key, value, options),
  });
  const first = place(name, { service });
  const second = place(`${name}.copy`, { service: `${service ?? name}.copy` });

  return {
    /** Null where there is none. While something needs it, that is worth a second look. */
    async read(isNeeded: () => Promise<boolean>): Promise<string | null> {
      const stored = await first.read().catch(() => null);
      if (stored === null) {
        if (await isNeeded()) await sleep(KEYSTORE_PAUSE_MS);
        const copy = await second.read();
        // What could not be read is not absent: then this fails, too.
        if (copy === null) return first.read();
        await first.write(copy).catch(() => undefined);
        return copy;
      }
      // Also for a secret from before there were two. It serves without a copy, too.
      await second
        .read()
        .then((copy) => (copy === null ? second.write(stored) : undefined))
        .catch(() => undefined);
      return stored;
    },
    async write(value: string): Promise<void> {
      await second.write(value);
      await first.write(value);
    },
  };
}
