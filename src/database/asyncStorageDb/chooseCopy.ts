import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';

export interface StoredCopies {
  main: string | null;
  /** The new value of a write that did not end. */
  temp: string | null;
  /** The value that such a write was to replace. */
  backup: string | null;
}

export interface ChosenCopy {
  /** The fallback itself when nothing can be used. */
  value: unknown;
  /** The companion's text that has to become the main value. */
  restored?: string;
  clearsCompanions: boolean;
  isMainCorrupt: boolean;
}

function parse(text: string | null): { value: unknown } | undefined {
  return text === null ? undefined : attempt(() => ({ value: JSON.parse(text) }));
}

/** What the value has to be, when it is something else. */
function missedKind(value: unknown, fallback: unknown): 'array' | 'object' | null {
  if (Array.isArray(fallback)) return Array.isArray(value) ? null : 'array';
  return isRecord(fallback) && !isRecord(value) ? 'object' : null;
}

function isTable(value: unknown): boolean {
  return Array.isArray(value) && (value.length === 0 || typeof value[0] === 'object');
}

/** Decides which of the copies that a killed process left is the stored value. */
export function chooseCopy(key: string, { main, temp, backup }: StoredCopies, fallback: unknown): ChosenCopy {
  if (temp !== null && main === null) {
    console.warn(`[OfflineDB] Recovering ${key} from incomplete write (temp)`);
    const parsed = parse(temp);
    if (parsed && (!Array.isArray(fallback) || isTable(parsed.value))) {
      return { value: parsed.value, restored: temp, clearsCompanions: true, isMainCorrupt: false };
    }
    const fault = parsed ? `Temp data invalid structure for ${key}, discarding` : `Temp data corrupted for ${key}`;
    console.warn(`[OfflineDB] ${fault}`);
  }

  const nothing = { value: fallback, clearsCompanions: backup !== null, isMainCorrupt: false };
  if (main === null) return nothing;

  const parsed = parse(main);
  if (parsed) {
    const { value } = parsed;
    const missed = missedKind(value, fallback);
    if (!missed) return { ...nothing, value };
    const got = Array.isArray(value) ? 'array' : typeof value;
    console.error(`[OfflineDB] Type mismatch for ${key}: expected ${missed}, got ${got}`);
    return nothing;
  }

  console.error(`[OfflineDB] Main data corrupted for ${key}, trying backup`);
  const saved = parse(backup);
  if (saved) return { value: saved.value, restored: backup!, clearsCompanions: true, isMainCorrupt: true };
  if (backup !== null) console.error(`[OfflineDB] Backup also corrupted for ${key}`);
  return { ...nothing, isMainCorrupt: true };
}
