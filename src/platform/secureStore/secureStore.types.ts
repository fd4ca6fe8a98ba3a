export interface SecureStoreOptions {
  /** Keeps keys of one purpose apart; the same service must be named on read and on write. */
  service?: string;
}

/**
 * Values are readable after the first unlock, on this device only. A failing store rejects. But Android's forgets what
 * its keystore cannot open, and answers null: see `utils/lastingSecret.ts`.
 */
export interface SecureStore {
  getItem(key: string, options?: SecureStoreOptions): Promise<string | null>;
  setItem(key: string, value: string, options?: SecureStoreOptions): Promise<void>;
  deleteItem(key: string, options?: SecureStoreOptions): Promise<void>;
}
