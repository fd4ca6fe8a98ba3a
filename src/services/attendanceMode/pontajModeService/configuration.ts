import type { AttendancePrivacyDutyStop } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { copy } from '@/i18n/copy';
import { toastService } from '@/services/feedback/toastService';
import { isCompleteOwner } from '@/store/authStore';
import { captureSession, isSameSignIn, type SignIn } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { defaultConfig, isDecisive, isEmptyChange, mergeServerConfig, sanitizeConfig } from './configRecord';
import { sendNotice } from './notices';
import { getScopedPontajStorageKey } from './storedValue';
import type {
  PontajConfig,
  PontajConfigView,
  PontajMode,
  RuntimeConfigHydration,
  SeamlessPontajMode,
  SeamlessTrackingRef,
} from './types';

const PONTAJ_CONFIG = '@pontaj_config';

const MODES: Record<PontajMode, { displayName: string; seamless: SeamlessPontajMode }> = {
  full_auto: { displayName: 'Automat complet', seamless: 'full_auto' },
  scheduled_auto: { displayName: 'Automat programat', seamless: 'scheduled_auto' },
  semi_auto: { displayName: 'Semi-automat', seamless: 'semi_auto' },
  manual: { displayName: 'Manual', seamless: 'manual' },
  gps_required: { displayName: 'Manual cu GPS', seamless: 'manual' },
  supervisor_approval: { displayName: 'Cu aprobare șef', seamless: 'manual' },
};

/** Setting one of these says how the worker's attendance is recorded. */
const DECISIVE_FIELDS: readonly (keyof PontajConfig)[] = [
  'privacyPolicy',
  'automationLifecycle',
  'mode',
  'assignmentScopeEmpty',
  'siteSnapshot',
];

type Change = (config: PontajConfig) => PontajConfig;

export function getModeDisplayName(mode: string): string {
  return Object.hasOwn(MODES, mode) ? MODES[mode as PontajMode].displayName : mode;
}

function parseStored(text: string | null): PlainRecord | null {
  const stored: unknown = text === null ? null : attempt(() => JSON.parse(text));
  return isRecord(stored) ? stored : null;
}

const configOf = (stored: PlainRecord | null): PontajConfig => ({ ...defaultConfig(), ...sanitizeConfig(stored) });

/** Where the worker's latest sign-in on this phone keeps its configuration. */
async function findLatestKey(ofWorker: string, besides?: string): Promise<string | undefined> {
  const generationOf = (key: string) => Number(key.slice(ofWorker.length)) || 0;
  const keys = (await keyValue.getAllKeys()).filter((key) => key.startsWith(ofWorker) && key !== besides);
  return keys.sort((one, other) => generationOf(other) - generationOf(one))[0];
}

/**
 * At first a sign-in knows one thing of the last one: the duty that he has ended, for he may still be on the site. A stop
 * that names no duty would forbid the next one, too.
 */
async function readKnown(key: string, text: string | null): Promise<PlainRecord | null> {
  const stored = parseStored(text);
  if (stored) return stored;
  const latest = await findLatestKey(key.slice(0, key.lastIndexOf(':') + 1), key);
  const { privacyDutyStop } = configOf(parseStored(latest ? await keyValue.getItem(latest) : null));
  return privacyDutyStop && 'dutyId' in privacyDutyStop && privacyDutyStop.dutyId ? { privacyDutyStop } : null;
}

function announceMode(mode: PontajMode): void {
  toastService.show({
    type: 'info',
    message: 'Setari pontaj actualizate',
    description: copy('Mod: {{mode}}', { mode: copy(getModeDisplayName(mode)) }),
    duration: 3000,
  });
}

const TO_PRESS = {
  title: 'De acum te pontezi manual',
  body: 'Data viitoare când ajungi la lucru, apasă tu butonul din Pontaj. Apasă-l și când pleci.',
} as const;
const TO_BE_CLOCKED = {
  title: 'De acum te pontează firma',
  body: 'Data viitoare când ajungi la lucru, pontează-te la chioșc sau spune-i responsabilului. La fel când pleci.',
} as const;

/** He would be back from lunch, and nobody would record him. */
function tellIfByHand({ mode, canSelfClock }: PontajConfig, before: PontajMode): void {
  const isByHand = (one: PontajMode) => MODES[one].seamless === 'manual';
  if (!isByHand(mode) || isByHand(before)) return;
  const { title, body } = canSelfClock ? TO_PRESS : TO_BE_CLOCKED;
  void sendNotice({ title: copy(title), body: copy(body), data: { type: 'pontaj_mode_notice' } });
}

/** The attendance configuration of the worker who is served, in memory and on the phone. */
export class WorkerConfiguration {
  config = defaultConfig();
  workerId: string | null = null;
  runtimeConfigHydration: RuntimeConfigHydration | null = null;
  seamlessTrackingRef: SeamlessTrackingRef | null = null;
  private readonly listeners = new Listeners();
  readonly onChange = this.listeners.add;
  readonly notify = this.listeners.tell;
  /** What was changed before the stored configuration was read; null once it was. */
  private earlyChanges: Change[] | null = [];
  /** At a first sign-in the configuration has one that nobody has told: another one is no update. */
  private isModeKnown = false;

  view(): PontajConfigView {
    const { status = 'unresolved', owner = null } = this.runtimeConfigHydration ?? {};
    const isKnown = owner && isCompleteOwner(owner) && owner.sessionGeneration !== null;
    return { ...this.config, runtimeConfigHydration: status, runtimeOwner: isKnown ? owner : null };
  }

  /** Begins anew for a worker; the answered record tells how far it came. */
  serve(workerId: string): RuntimeConfigHydration {
    const hydration: RuntimeConfigHydration = { owner: captureSession(), status: 'unresolved' };
    this.workerId = workerId;
    this.config = defaultConfig();
    this.earlyChanges = [];
    this.isModeKnown = false;
    this.runtimeConfigHydration = hydration;
    return hydration;
  }

  async load(hydration: RuntimeConfigHydration): Promise<void> {
    const key = this.storageKey();
    const stored = await readKnown(key, await keyValue.update(key, (text) => parseStored(text) && text));
    if (this.runtimeConfigHydration === null) return;
    this.config = (this.earlyChanges ?? []).reduce((config, change) => change(config), configOf(stored));
    this.earlyChanges = null;
    this.isModeKnown ||= stored?.mode !== undefined;
    if (stored && isDecisive(stored)) hydration.status = 'resolved';
  }

  release(): void {
    this.workerId = null;
    this.runtimeConfigHydration = null;
    this.config = defaultConfig();
    this.earlyChanges = [];
    this.listeners.clear();
  }

  async set(partial: Partial<PontajConfig>): Promise<void> {
    if (DECISIVE_FIELDS.some((name) => Object.hasOwn(partial, name))) this.markResolved();
    const accepted = sanitizeConfig(partial);
    const before = this.config;
    this.isModeKnown ||= accepted.mode !== undefined;
    const stored = this.change((config) => ({ ...config, ...accepted }));
    const names = Object.keys(accepted) as (keyof PontajConfig)[];
    if (names.some((name) => JSON.stringify(accepted[name]) !== JSON.stringify(before[name]))) this.notify();
    await stored;
  }

  /** Takes over what the server decided, and tells the worker when the way of recording changed. */
  applyServer(record: unknown): void {
    const accepted = sanitizeConfig(record);
    if (isEmptyChange(accepted)) return;
    this.markResolved();
    const isStoredModeKnown = this.earlyChanges === null;
    const { isModeKnown } = this;
    const previousMode = this.config.mode;
    const merged = this.mergeServer(accepted);
    const { mode } = this.config;
    if (mode !== previousMode) {
      attempt(() => this.seamlessTrackingRef?.setPontajMode(MODES[mode].seamless));
      if (isStoredModeKnown && isModeKnown) announceMode(mode);
    }
    // An answer that names no mode leaves the stored one, which memory does not show yet.
    const isModeNamed = accepted.mode !== undefined;
    merged.then(
      (storedMode) => !isStoredModeKnown && isModeNamed && storedMode && storedMode !== mode && announceMode(mode),
      () => undefined,
    );
    this.notify();
  }

  mergeServer(accepted: Partial<PontajConfig>): Promise<PontajMode | null> {
    const { isModeKnown, config: before } = this;
    this.isModeKnown ||= accepted.mode !== undefined;
    const merged = this.change((config) => mergeServerConfig(config, accepted));
    const { config } = this;
    // Without screens nobody has read the stored one into memory.
    const earlierMode = this.earlyChanges ? merged : Promise.resolve(isModeKnown ? before.mode : null);
    earlierMode.then(
      (earlier) => earlier && tellIfByHand(config, earlier),
      () => undefined,
    );
    return merged;
  }

  /** The worker's end of duty under newly published hours. Background work may ask before the configuration was read. */
  async dutyStopUnder(privacyPolicy: PontajConfig['privacyPolicy']): Promise<PontajConfig['privacyDutyStop']> {
    const isRead = this.earlyChanges === null;
    const key = this.storageKey();
    const config = isRead ? this.config : configOf(await readKnown(key, await keyValue.getItem(key)));
    return mergeServerConfig(config, { privacyPolicy }).privacyDutyStop;
  }

  /** Who has signed out, or was, may still be at work: his next sign-in finds it. */
  async leaveDutyStop(privacyDutyStop: AttendancePrivacyDutyStop): Promise<void> {
    const { companyId, workerId } = privacyDutyStop;
    const latest = await findLatestKey(`${PONTAJ_CONFIG}:${companyId}:${workerId}:`);
    if (latest) await keyValue.update(latest, (text) => JSON.stringify({ ...parseStored(text), privacyDutyStop }));
  }

  /** Changes the configuration at once; the promise tells when it is stored, and the mode that only the phone's storage knew. */
  async change(change: Change): Promise<PontajMode | null> {
    let storedMode: PontajMode | null = null;
    this.config = change(this.config);
    if (this.earlyChanges) {
      // Memory does not yet hold what the phone knows of this worker: only the change itself may be written.
      this.earlyChanges.push(change);
      const key = this.storageKey();
      await keyValue.update(key, async (text) => {
        const known = await readKnown(key, text);
        const before = configOf(known);
        if (known?.mode !== undefined) storedMode = before.mode;
        return JSON.stringify(change(before));
      });
    } else {
      const text = JSON.stringify(this.config);
      await keyValue.update(this.storageKey(), () => text);
    }
    return storedMode;
  }

  isUnavailableFor(worker: SignIn): boolean {
    const { status, owner } = this.runtimeConfigHydration ?? {};
    return status === 'unavailable' && isSameSignIn(owner, worker) && owner!.isCurrent();
  }

  private markResolved(): void {
    this.runtimeConfigHydration = { owner: captureSession(), status: 'resolved' };
  }

  private storageKey(): string {
    return getScopedPontajStorageKey(PONTAJ_CONFIG, this.workerId);
  }
}
