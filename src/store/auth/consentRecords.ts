import { keyValue } from '#platform/keyValue';
import { readStoredSignIn } from '@/database/offlineV2/legacyOwner/storedSignIn';
import type { WorkerNoticeStatus } from '@/services/workerSession/workerNoticeClient';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { consentOwner, isSameOwner, type SessionOwner } from './owner';
import type { AuthFields } from './types';

export interface TrackingChoice {
  accepted: boolean;
  timestamp: number;
  version: string;
  /** A refusal that the server has not confirmed: its older acceptance never replaces it. */
  unsent?: boolean;
  /** A refusal that is not meant for the server, and stands against an older acceptance just the same. */
  localOnly?: boolean;
}

export interface TrackingConsentRecord extends TrackingChoice {
  owner: SessionOwner;
}

export interface TrackingConsentOverride {
  status: 'withdrawn';
  timestamp: number;
  owner: SessionOwner;
  /** Not yet handed to the queue that tells the server. */
  unsent?: boolean;
}

export const CONSENT_KEY = '@tracking_consent';
export const WITHDRAWAL_KEY = '@tracking_consent_override';
export const NOTICE_KEY = '@worker_notice_status';

export const SESSION_CHANGED = 'Sesiunea s-a schimbat. Redeschide documentul sau autentifică-te din nou.';

const NOBODY: SessionOwner = { companyId: null, workerId: null };

type RefusalKey = typeof CONSENT_KEY | typeof WITHDRAWAL_KEY;

type ConsentFields = Pick<
  AuthFields,
  'hasTrackingConsent' | 'trackingConsentAccepted' | 'trackingConsentVersion' | 'workerNotice'
>;

/** Holds while nothing has happened that makes an earlier step of a consent action void. */
export interface ConsentGuard {
  owner: SessionOwner;
  current(): boolean;
  assertCurrent(): void;
  /** Makes void whatever else is under way. */
  voidOthers(): void;
}

export function storedConsentBelongsTo(record: unknown, owner: SessionOwner): boolean {
  return isRecord(record) && isSameOwner(record.owner, owner);
}

async function readRecord(key: string): Promise<{ key: string; text: string | null; record: PlainRecord | null }> {
  const text = await keyValue.getItem(key);
  const record: unknown = attempt(() => JSON.parse(text ?? 'null'));
  return { key, text, record: isRecord(record) ? record : null };
}

/** Only refusals are carried over from the time when records named no owner: an old acceptance never applies again. */
function isOwnerlessRefusal({ key, record }: { key: string; record: PlainRecord | null }): boolean {
  if (!record || 'owner' in record) return false;
  if (key === WITHDRAWAL_KEY) return record.status === 'withdrawn';
  return record.accepted === false && typeof record.version === 'string' && record.version !== '';
}

async function readOwnerlessRefusals() {
  return (await Promise.all([readRecord(CONSENT_KEY), readRecord(WITHDRAWAL_KEY)])).filter(isOwnerlessRefusal);
}

/** The worker's tracking choice and notice status as they lie on the phone, each stamped with its owner. */
export class ConsentRecords {
  /** Every write of the three records takes its turn here. */
  readonly withConsentStorage = createChain();
  private hydrationVersion = 0;
  /** The last refusal, while storage has not taken it. For its owner it goes before whatever is stored. */
  private unstored: { key: RefusalKey; record: PlainRecord } | null = null;

  constructor(private readonly getState: () => AuthFields) {}

  getTrackingConsentHydrationVersion(): number {
    return this.hydrationVersion;
  }

  /** Makes void whatever consent steps are still under way. */
  invalidateTrackingConsentHydration(): number {
    this.hydrationVersion += 1;
    return this.hydrationVersion;
  }

  consentGuard(state: AuthFields = this.getState(), version: number = this.hydrationVersion): ConsentGuard {
    const signInOf = (of: AuthFields) => JSON.stringify([consentOwner(of), of.sessionGeneration]);
    const signIn = signInOf(state);
    const current = () => version === this.hydrationVersion && signIn === signInOf(this.getState());
    const assertCurrent = () => {
      if (!current()) throw new Error(SESSION_CHANGED);
    };
    return {
      owner: consentOwner(state),
      current,
      assertCurrent,
      voidOthers: () => {
        assertCurrent();
        version = this.invalidateTrackingConsentHydration();
      },
    };
  }

  /** To be merged into every change that installs a user, so that nobody inherits another worker's choice. */
  consentForUserChange(
    state: AuthFields,
    user: { companyId?: string; workerId?: string },
    workerId: string | null | undefined = user.workerId,
  ): Partial<ConsentFields> {
    const owner = consentOwner(state);
    if (user.companyId === owner.companyId && (workerId ?? null) === owner.workerId) return {};
    this.invalidateTrackingConsentHydration();
    return {
      hasTrackingConsent: null,
      trackingConsentAccepted: null,
      trackingConsentVersion: null,
      workerNotice: null,
    };
  }

  private unstoredOf(owner: SessionOwner) {
    return storedConsentBelongsTo(this.unstored?.record, owner) ? this.unstored : null;
  }

  private async read(key: RefusalKey, owner: SessionOwner): Promise<PlainRecord | null> {
    const unstored = this.unstoredOf(owner);
    if (unstored) return unstored.key === key ? unstored.record : null;
    return (await readRecord(key)).record;
  }

  /** Lets a refusal count that could not be stored. Never rejects. */
  async holdRefusal(key: RefusalKey, record: TrackingConsentRecord | TrackingConsentOverride): Promise<void> {
    this.unstored = { key, record: { ...record } };
    await this.storeHeldRefusal(record.owner);
  }

  /** Never rejects: what storage does not take stays held. */
  storeHeldRefusal(owner: SessionOwner): Promise<void> {
    return this.withConsentStorage(async () => {
      const unstored = this.unstoredOf(owner);
      if (!unstored) return;
      // An acceptance that stays behind would count again after the next start, and it takes room.
      await keyValue.multiRemove([CONSENT_KEY, WITHDRAWAL_KEY]).catch(() => undefined);
      await keyValue.setItem(unstored.key, JSON.stringify(unstored.record));
      if (this.unstored === unstored) this.unstored = null;
    }).catch(() => undefined);
  }

  private forgetHeldRefusal(owner: SessionOwner): void {
    if (this.unstoredOf(owner)) this.unstored = null;
  }

  async readOwnChoice(owner: SessionOwner): Promise<TrackingConsentRecord | null> {
    const record = await this.read(CONSENT_KEY, owner);
    const isOwn = storedConsentBelongsTo(record, owner) && typeof record?.accepted === 'boolean';
    return isOwn ? (record as unknown as TrackingConsentRecord) : null;
  }

  async readOwnWithdrawal(owner: SessionOwner): Promise<TrackingConsentOverride | null> {
    const record = await this.read(WITHDRAWAL_KEY, owner);
    const isOwn = storedConsentBelongsTo(record, owner) && record?.status === 'withdrawn';
    return isOwn ? (record as unknown as TrackingConsentOverride) : null;
  }

  async readOwnNotice(owner: SessionOwner): Promise<PlainRecord | null> {
    const { record } = await readRecord(NOTICE_KEY);
    return storedConsentBelongsTo(record, owner) ? record : null;
  }

  persistConsentChoice(guard: ConsentGuard, choice: TrackingChoice, notice?: WorkerNoticeStatus): Promise<void> {
    const { owner } = guard;
    return this.withConsentStorage(async () => {
      guard.assertCurrent();
      await keyValue.setItem(CONSENT_KEY, JSON.stringify({ ...choice, owner }));
      this.forgetHeldRefusal(owner);
      guard.assertCurrent();
      await keyValue.removeItem(WITHDRAWAL_KEY).catch(() => undefined);
      guard.assertCurrent();
      if (notice) await keyValue.setItem(NOTICE_KEY, JSON.stringify({ ...notice, owner })).catch(() => undefined);
      guard.assertCurrent();
    });
  }

  persistNotice(guard: ConsentGuard, notice: WorkerNoticeStatus): Promise<void> {
    return this.withConsentStorage(async () => {
      guard.assertCurrent();
      const text = JSON.stringify({ ...notice, owner: guard.owner });
      await keyValue.setItem(NOTICE_KEY, text).catch(() => undefined);
      guard.assertCurrent();
    });
  }

  /** The withdrawal stands from its first write: from then on it goes before any choice. */
  persistWithdrawal(guard: ConsentGuard, withdrawal: TrackingConsentOverride): Promise<void> {
    return this.withConsentStorage(async () => {
      guard.assertCurrent();
      await keyValue.setItem(WITHDRAWAL_KEY, JSON.stringify(withdrawal));
      this.forgetHeldRefusal(guard.owner);
      guard.assertCurrent();
      await keyValue.removeItem(CONSENT_KEY).catch(() => undefined);
      guard.assertCurrent();
    });
  }

  removeChoice(guard: ConsentGuard): Promise<void> {
    return this.withConsentStorage(async () => {
      guard.assertCurrent();
      await keyValue.removeItem(CONSENT_KEY);
      this.forgetHeldRefusal(guard.owner);
      guard.assertCurrent();
    });
  }

  /** Notes that the server knows, or will learn, of a refusal; a newer record of the same key is left alone. */
  markSent(key: RefusalKey, sent: { timestamp: number; owner: SessionOwner }) {
    return this.withConsentStorage(async () => {
      const record = await this.read(key, sent.owner);
      if (!record?.unsent || record.timestamp !== sent.timestamp || !storedConsentBelongsTo(record, sent.owner)) return;
      const { unsent, ...rest } = record;
      if (this.unstored?.record === record) this.unstored = { key, record: rest };
      else await keyValue.setItem(key, JSON.stringify(rest));
    });
  }

  removeAll(): Promise<void> {
    return this.withConsentStorage(async () => {
      await Promise.allSettled([CONSENT_KEY, WITHDRAWAL_KEY, NOTICE_KEY].map((key) => keyValue.removeItem(key)));
    });
  }

  /** Gives the refusals of the first versions the owner that the stored credentials name. */
  migrateLegacyManualChoice(): Promise<void> {
    return this.withConsentStorage(async () => {
      const guard = this.consentGuard();
      const refusals = await readOwnerlessRefusals();
      if (refusals.length === 0) return;
      const signIn = await readStoredSignIn();
      const owner = signIn ? { companyId: signIn.companyId, workerId: signIn.workerId } : NOBODY;
      for (const { key, text, record } of refusals) {
        guard.assertCurrent();
        if (JSON.stringify(await readStoredSignIn()) !== JSON.stringify(signIn)) {
          throw new Error('consent_migration_auth_changed');
        }
        if ((await keyValue.getItem(key)) !== text) throw new Error('consent_migration_cache_changed');
        await keyValue.setItem(key, JSON.stringify({ ...record, owner }));
      }
    });
  }

  /**
   * The same, before another worker's credentials are stored. The server has already accepted that worker, so a record
   * that cannot be attributed is given to nobody rather than to fail the sign-in.
   */
  async settleLegacyManualChoice(): Promise<void> {
    await this.migrateLegacyManualChoice()
      .catch(() => this.migrateLegacyManualChoice())
      .catch(() => this.disownLegacyManualChoice());
  }

  private disownLegacyManualChoice(): Promise<void> {
    return this.withConsentStorage(async () => {
      for (const { key, record } of await readOwnerlessRefusals()) {
        await keyValue.setItem(key, JSON.stringify({ ...record, owner: NOBODY }));
      }
    });
  }
}
