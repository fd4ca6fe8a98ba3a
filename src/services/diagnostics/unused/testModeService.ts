/*
 * Plays attendance events through for a developer, as entries in a log and items in a test queue.
 * The log lives in memory and reaches storage through persist; init brings it back. The queue has
 * no copy in memory: it is read from storage for each use and written back by a conflict. State
 * changes are told to the listeners as copies, so that outside code can't alter the log.
 */
import { device } from '#platform/device';
import { keyValue } from '#platform/keyValue';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { isRecord, type PlainRecord, recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { timedId } from '../ids';

export interface TestModeAction {
  id: string;
  type: string;
  timestamp: number;
  result: unknown;
}

export interface TestModeState {
  isEnabled: boolean;
  /** Newest first. */
  actionsLog: TestModeAction[];
}

export interface TestQueueItem {
  id: string;
  operation: string;
  data: PlainRecord;
  timestamp: number;
  version: number;
}

export interface ConflictResult {
  resolved: true;
  winner: 'server' | 'local';
  mergedData: PlainRecord;
  queue: TestQueueItem[];
}

type Listener = (state: TestModeState) => void;

const STATE_KEY = '@test_mode/state';
/**
 * Stored apart from the state, so persist doesn't touch the queue and clearQueue doesn't touch the
 * log.
 */
const QUEUE_KEY = '@test_mode/offline_queue';
const KEPT_ACTIONS = 50;
const NOT_AVAILABLE = 'Not available in production';

/**
 * A function and not a constant, so instances and resets don't share one log array.
 */
const initialState = (): TestModeState => ({ isEnabled: false, actionsLog: [] });
/**
 * Goes through JSON, so a logged result has to be plain data: undefined members vanish, dates
 * become text, and a cyclic value throws.
 */
const copyOf = <T>(value: T): T => JSON.parse(JSON.stringify(value));
/**
 * The name must match exactly; a build with any other environment name is refused.
 */
const isDevelopmentBuild = () => device.environmentName() === 'development';

/**
 * Guards against stored items of another shape. The version must be a number because
 * resolveConflict compares it, and null has to be excluded by hand since its typeof is object as
 * well.
 */
function isQueueItem(item: PlainRecord): boolean {
  const { id, operation, data, timestamp, version } = item;
  const areTexts = typeof id === 'string' && typeof operation === 'string';
  const isData = typeof data === 'object' && data !== null;
  return areTexts && isData && typeof timestamp === 'number' && typeof version === 'number';
}

/** Lets a developer play events through. It writes them down and touches no attendance; other builds refuse. */
export class TestModeService {
  private state = initialState();
  /**
   * Keeps ids apart when two actions of one type fall in the same millisecond. It isn't stored and
   * starts at 0 in each instance.
   */
  private loggedCount = 0;
  private readonly listeners = new Listeners<Parameters<Listener>>();

  /**
   * Replaces the state in memory, so call it before logging anything that should stay. A failed
   * read, broken JSON or a missing value all end in the disabled state with an empty log.
   * Listeners aren't told.
   */
  async init(): Promise<void> {
    const text = await keyValue.getItem(STATE_KEY).catch(() => null);
    const stored: unknown = attempt(() => JSON.parse(text ?? 'null'));
    const { isEnabled, actionsLog } = isRecord(stored) ? stored : {};
    this.state = {
      isEnabled: isEnabled === true,
      actionsLog: Array.isArray(actionsLog) ? actionsLog : [],
    };
  }

  /**
   * No other method writes the state; what was logged since the last call is gone after a restart.
   */
  async persist(): Promise<void> {
    await keyValue.setItem(STATE_KEY, JSON.stringify(this.state));
  }

  /**
   * Memory is cleared before the storage is awaited, so a getState during the removal already
   * shows the empty state. Listeners hear of it once both keys are gone; if the removal fails, the
   * call rejects and they aren't told.
   */
  async reset(): Promise<void> {
    this.state = initialState();
    await keyValue.multiRemove([STATE_KEY, QUEUE_KEY]);
    this.notifyListeners();
  }

  enable(): void {
    this.change({ isEnabled: true });
  }

  disable(): void {
    this.change({ isEnabled: false });
  }

  isActive(): boolean {
    return this.state.isEnabled;
  }

  clearLog(): void {
    this.change({ actionsLog: [] });
  }

  async simulateGeofenceEntry(): Promise<string> {
    return this.simulate('geofence_entry', 'simulated', 'Geofence entry');
  }

  async simulateGeofenceExit(): Promise<string> {
    return this.simulate('geofence_exit', 'simulated', 'Geofence exit');
  }

  /**
   * The kind serves as the logged result and as part of the answer: timeout gives "Sync error
   * (timeout) simulated successfully".
   */
  async simulateSyncError(kind: string): Promise<string> {
    return this.simulate('sync_error', kind, `Sync error (${kind})`);
  }

  async simulateSessionExpired(): Promise<string> {
    return this.simulate('session_expired', 'simulated', 'Session expiration');
  }

  simulateConflictServerNewer(local?: PlainRecord | null, server?: PlainRecord | null, baseVersion?: number | null) {
    return this.resolveConflict('server', { local, server }, baseVersion);
  }

  simulateConflictLocalNewer(local?: PlainRecord | null, server?: PlainRecord | null, baseVersion?: number | null) {
    return this.resolveConflict('local', { local, server }, baseVersion);
  }

  subscribe(listener: Listener): () => void {
    return this.listeners.add(listener);
  }

  /**
   * Puts the new action in front and cuts at the end, so the 51st action pushes out the oldest.
   * The array is replaced and not changed in place.
   */
  logAction(type: string, result: unknown): void {
    const timestamp = phoneTime.now();
    const action = { id: `${type}_${timestamp}_${this.loggedCount}`, type, timestamp, result };
    this.loggedCount += 1;
    this.change({ actionsLog: [action, ...this.state.actionsLog].slice(0, KEPT_ACTIONS) });
  }

  getState(): TestModeState {
    return copyOf(this.state);
  }

  getActions(): TestModeAction[] {
    // Each call copies the whole state, so sorting or emptying the answer has no effect on the
    // service.
    return this.getState().actionsLog;
  }

  getActionsByType(type: string): TestModeAction[] {
    return this.getActions().filter((action) => action.type === type);
  }

  /**
   * Reads leniently: failed reads and broken text give an empty list, and unfit items are skipped.
   * Skipped items remain in storage until the next conflict writes the queue anew.
   */
  async getQueue(): Promise<TestQueueItem[]> {
    const text = await keyValue.getItem(QUEUE_KEY).catch(() => null);
    const stored: unknown = attempt(() => JSON.parse(text ?? 'null'));
    return recordsOf(stored).filter(isQueueItem) as unknown as TestQueueItem[];
  }

  async clearQueue(): Promise<void> {
    await keyValue.removeItem(QUEUE_KEY);
  }

  notifyListeners(): void {
    this.listeners.tell(this.getState());
  }

  /**
   * Merges at the top level, so a given actionsLog replaces the old one entirely. Going through
   * here is what keeps listeners informed; a direct assignment to state would not tell them.
   */
  private change(change: Partial<TestModeState>): void {
    this.state = { ...this.state, ...change };
    this.notifyListeners();
  }

  /**
   * The build is checked before the log is touched, so a refusal leaves no entry and tells no
   * listener.
   */
  private simulate(type: string, result: string, what: string): string {
    if (!isDevelopmentBuild()) return NOT_AVAILABLE;
    this.logAction(type, result);
    return `${what} simulated successfully`;
  }

  /** The newer side wins each field that both have, and takes its place in the queue. */
  private async resolveConflict(
    winner: ConflictResult['winner'],
    sides: Record<ConflictResult['winner'], PlainRecord | null | undefined>,
    baseVersion: number | null | undefined,
  ): Promise<ConflictResult | typeof NOT_AVAILABLE> {
    if (!isDevelopmentBuild()) return NOT_AVAILABLE;
    // One above the version both sides started from: 3 gives 4, and a missing base counts as 1 and
    // gives 2.
    const version = (baseVersion ?? 1) + 1;
    const data = sides[winner] ?? {};
    // The loser is spread first so that the winner overwrites shared fields: local a 1, b 1 and
    // server b 2 give a 1, b 2 when the server wins. The merge is shallow, and a missing side adds
    // nothing.
    const mergedData = { ...sides[winner === 'server' ? 'local' : 'server'], ...data };
    const item: TestQueueItem = {
      id: timedId('queue'),
      operation: 'update',
      data,
      timestamp: phoneTime.now(),
      version,
    };
    // Items older than the new version are dropped; equal and higher ones stay. The new item goes
    // to the end whatever the versions before it, so the queue isn't sorted by version.
    const queue = [...(await this.getQueue()).filter((stored) => stored.version >= version), item];
    await keyValue.setItem(QUEUE_KEY, JSON.stringify(queue));
    // Comes after the write, so a failed write rejects the call without an action that claims a
    // result.
    this.logAction(`conflict_${winner}_newer`, 'resolved');
    return { resolved: true, winner, mergedData, queue };
  }
}

export const testModeService = new TestModeService();
