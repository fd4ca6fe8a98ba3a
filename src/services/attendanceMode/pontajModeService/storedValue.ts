import { keyValue } from '#platform/keyValue';
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

/** Whose stored value it is, worked out from the session at each call. */
export function getScopedPontajStorageKey(base: string, workerId?: string | null): string {
  const { companyId, workerId: signedIn, sessionGeneration } = captureSession();
  const worker = trimmedOrNull(workerId) ?? signedIn ?? 'worker';
  return [base, companyId ?? 'company', worker, sessionGeneration ?? 'session'].join(':');
}

/** One record of the served worker on the phone. */
export class StoredValue<T extends object> {
  constructor(
    private readonly base: string,
    private readonly isUsable: (stored: PlainRecord, workerId: string) => boolean,
  ) {}

  async write(value: T, workerId: string | null): Promise<void> {
    await keyValue.setItem(getScopedPontajStorageKey(this.base, workerId), JSON.stringify(value));
  }

  async remove(workerId: string | null): Promise<void> {
    await keyValue.removeItem(getScopedPontajStorageKey(this.base, workerId));
  }

  /** Removes what can no longer be used. */
  async restore(workerId: string): Promise<T | null> {
    const text = await keyValue.getItem(getScopedPontajStorageKey(this.base, workerId));
    if (text === null) return null;
    const stored: unknown = attempt(() => JSON.parse(text));
    if (isRecord(stored) && this.isUsable(stored, workerId)) return stored as T;
    await this.remove(workerId);
    return null;
  }
}
