import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { isForgotten, longestKnownShiftMs } from '@/services/sessionAuthority/forgottenVisit';
import { readSignedInWorker } from '@/store/signedIn';
import { createChain, singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { asClockStandsNow, isWaitOver, phoneTime } from '@/utils/time';
import { failure, KIOSK_ERRORS, lockedOutError } from './errors';
import { KioskStore } from './kioskStore';
import { type NFCService, nfcService, READ_CANCELLED } from './nfcService';
import {
  afterWrongPin,
  attemptKeyOf,
  hashPin,
  isPinForm,
  isUnchanged,
  lockLeftMs,
  matchesPin,
  newPinRecord,
  readPinKey,
} from './pins';
import type {
  KioskActivityEntry,
  KioskAuthMethod,
  KioskAuthResult,
  KioskConfig,
  KioskRosterWorker,
  KioskSession,
  KioskStatus,
  KioskWorker,
  KioskWorkerPin,
} from './types';
import { checkIn, checkOut } from './visits';

type Outcome = Pick<KioskAuthResult, 'success' | 'error'>;

const SOON_MS = 5 * 60_000;
/** Whoever came to a kiosk's old site longer ago than that may have done his work there. */
const COMES_ANEW_MS = 2 * 3_600_000;

const isWithin = (lengthMs: number, since: number | undefined): since is number =>
  since !== undefined && !isWaitOver({ since, lengthMs });
const isJustNow = (since: number | undefined): since is number => isWithin(SOON_MS, since);

/** Whoever came before that has left without his PIN. */
const isPresent = (session: KioskSession) => phoneTime.now() - cameAtOf(session) <= longestKnownShiftMs();

const signedInCompanyId = () => readSignedInWorker()?.companyId ?? '';

/** Makes one phone the attendance terminal of a site: whoever it recognises is checked in, or out when present. */
export class KioskService {
  private readonly store = new KioskStore();
  private readonly listeners = new Listeners<[KioskStatus]>();
  private readonly withSessionLock = createChain();
  /** Whatever rewrites the PINs takes its turn here, so that an older roster never finishes last. */
  private readonly inRosterTurn = createChain();
  private readonly processing = new Set<string>();
  /** What hashes the PIN of a record that has none yet. */
  private readonly hashing = new WeakMap<KioskWorkerPin, () => Promise<string>>();
  private isInitialized = false;
  private readsStopped = 0;

  constructor(private readonly cards: NFCService = nfcService) {}

  /** The listener hears of the status at once, and then of every change. */
  subscribe(listener: (status: KioskStatus) => void): () => void {
    attempt(() => listener(this.getStatus()));
    return this.listeners.add(listener);
  }

  /** False while something stored cannot be read. Everything that decides or writes asks again first. */
  readonly initialize = singleFlight(async (): Promise<boolean> => {
    if (this.isInitialized) return true;
    try {
      await this.cards.initialize();
      if (!(await this.cards.loadCards())) return false;
      await this.withSessionLock(() => this.store.load());
    } catch {
      return false;
    }
    this.isInitialized = true;
    this.listeners.tell(this.getStatus());
    return true;
  });

  async authenticateWithNfc(): Promise<KioskAuthResult> {
    const { readsStopped } = this;
    const obstacle = await this.findObstacle();
    if (readsStopped !== this.readsStopped) return READ_CANCELLED;
    if (obstacle) return failure(obstacle);

    const card = await this.cards.readAndIdentify();
    if (card.success) return this.recognised(card.worker.id, card.worker.name, 'nfc');
    if (card.cancelled) return card;
    const stranger = { workerId: 'unknown', workerName: 'Unknown' };
    await this.store.logActivity({ ...stranger, action: 'failed_auth', authMethod: 'nfc', details: card.error });
    return failure(card.error);
  }

  /** Ends the wait for a card, also one that has not begun yet. */
  stopReading(): Promise<void> {
    this.readsStopped += 1;
    return this.cards.stopReading();
  }

  async authenticateWithPin(workerId: string, pin: string): Promise<KioskAuthResult> {
    const checked = await this.confirmPin(workerId, pin);
    return checked.success ? this.recognised(workerId, checked.worker!.name, 'pin') : checked;
  }

  /** Says whose PIN it is, and records no attendance. */
  async confirmPin(workerId: string, pin: string): Promise<KioskAuthResult> {
    const obstacle = await this.findObstacle();
    if (obstacle) return failure(obstacle);
    const { attempts, pins } = this.store;
    const key = attemptKeyOf(workerId);
    const lockedMs = lockLeftMs(attempts.value.get(key));
    if (lockedMs > 0) return failure(lockedOutError(Math.ceil(lockedMs / 1000)));
    await this.preparePin(workerId);
    const record = pins.value.get(workerId);
    if (!record) return failure(KIOSK_ERRORS.noPin);

    const { workerName } = record;
    // Counted first: a phone that cannot note the try, or is killed during it, would let anybody guess for ever.
    const before = attempts.value.get(key);
    attempts.value.set(key, afterWrongPin(before));
    if (!(await attempts.save())) {
      if (before) attempts.value.set(key, before);
      else attempts.value.delete(key);
      return failure(KIOSK_ERRORS.noRoom);
    }
    if (await matchesPin(record, pin)) {
      attempts.value.delete(key);
      await attempts.save();
      return { success: true, worker: { id: workerId, name: workerName } };
    }
    const details = KIOSK_ERRORS.wrongPin;
    await this.store.logActivity({ workerId, workerName, action: 'failed_auth', authMethod: 'pin', details });
    return failure(details);
  }

  private async recognised(id: string, name: string, authMethod: KioskAuthMethod): Promise<KioskAuthResult> {
    const worker = { id, name };
    const session = this.ownStore()?.sessions.value.get(id);
    const cameAt = session && cameAtOf(session);
    const question = { asks: 'isLeaving', since: cameAt } as const;
    const isSiteSame = session?.projectId === this.store.config.value?.projectId;
    if (!isSiteSame && !session?.isOffRoster && isWithin(COMES_ANEW_MS, cameAt)) {
      // The kiosk has been moved, or its site put right: he has come to that, where he is expected.
      const departure = await this.processCheckInOut(id, name, authMethod);
      if (!departure.isCheckOut) return departure;
      const arrival = await this.processCheckInOut(id, name, authMethod);
      return arrival.success && !isJustNow(cameAt) ? { question, ...arrival } : arrival;
    }
    if (isJustNow(cameAt)) return { success: false, worker, question };
    const left = session ? undefined : this.lastDepartureOf(id);
    if (isJustNow(left?.toldAt)) return { success: false, worker, question: { asks: 'isBack', since: left?.since } };
    return this.processCheckInOut(id, name, authMethod);
  }

  async processCheckInOut(workerId: string, workerName: string, authMethod: KioskAuthMethod): Promise<KioskAuthResult> {
    if (this.processing.has(workerId)) return failure(KIOSK_ERRORS.inProgress);
    this.processing.add(workerId);
    try {
      if (!(await this.initialize())) return failure(KIOSK_ERRORS.authentication);
      return await this.withSessionLock(async () => {
        if (this.isOfAnotherCompany()) return failure(KIOSK_ERRORS.noProject);
        const visitor = { workerId, workerName, authMethod };
        const session = this.store.sessions.value.get(workerId);
        const result = await (session ? checkOut(this.store, visitor, session) : checkIn(this.store, visitor));
        if (this.store.sessions.value.get(workerId) !== session) {
          const isGone = !this.store.sessions.value.has(workerId) && !result.question;
          if (session?.isOffRoster && isGone) await this.forgetVisitor(workerId);
          this.listeners.tell(this.getStatus());
        }
        return result;
      });
    } finally {
      this.processing.delete(workerId);
    }
  }

  async registerNfcCard(workerId: string, workerName: string): Promise<Outcome> {
    const obstacle = await this.findObstacle();
    if (obstacle) return failure(obstacle);
    const card = await this.cards.startReading();
    if (!card.success) return failure(card.error);
    const isRegistered = await this.cards.registerCard(card.uid, workerId, workerName);
    return isRegistered ? { success: true } : failure('Eroare la înregistrarea cardului');
  }

  async registerPin(workerId: string, workerName: string, pin: string): Promise<Outcome> {
    if (!isPinForm(pin)) return failure(KIOSK_ERRORS.pinForm);
    return this.inRosterTurn(async () => {
      const obstacle = await this.findObstacle();
      if (obstacle) return failure(obstacle);
      this.store.pins.value.set(workerId, this.recordOf({ id: workerId, name: workerName }, pin, await readPinKey()));
      await this.preparePin(workerId);
      return { success: true };
    });
  }

  removePin(workerId: string): Promise<void> {
    return this.changeRoster(async () => {
      if (this.store.pins.value.delete(workerId)) await this.store.pins.save();
    });
  }

  /** Hashes a PIN that is new. Whoever has chosen his name need not wait for the others'. */
  async preparePin(workerId: string): Promise<void> {
    const { pins } = this.store;
    const record = pins.value.get(workerId);
    const hash = record && this.hashing.get(record);
    if (!hash) return;
    const pin = await hash();
    // Another roster may have brought another one meanwhile, or none.
    if (pins.value.get(workerId) !== record) return this.preparePin(workerId);
    pins.value.set(workerId, { ...record, pin, earlier: undefined });
    await pins.save();
  }

  /**
   * The roster replaces the PINs and the server's cards, but whoever is present keeps his until he has left: nothing else
   * ends his visit. All names are there at once, and then the new PINs are hashed. Rejects when it could not be applied.
   */
  async syncWorkersFromServer(roster: readonly KioskRosterWorker[]): Promise<void> {
    await this.applyRoster(roster);
    this.listeners.tell(this.getStatus());
    for (const { id } of roster) await this.preparePin(id);
  }

  private applyRoster(roster: readonly KioskRosterWorker[]): Promise<void> {
    return this.changeRoster(async () => {
      const key = await readPinKey();
      const pins = new Map<string, KioskWorkerPin>();
      for (const { id, name, pin } of roster) {
        if (!pin) continue;
        const known = this.store.pins.value.get(id);
        const isKnown = known !== undefined && isUnchanged(known, pin, key);
        pins.set(id, isKnown ? Object.assign(known, { workerName: name }) : this.recordOf({ id, name }, pin, key));
      }
      const cards = roster.flatMap(({ id, name, nfcCardUid: uid }) =>
        uid ? [{ uid, workerId: id, workerName: name }] : [],
      );
      await this.withSessionLock(async () => {
        const staying = await this.noteWhoIsOffRoster(new Set([...pins.keys(), ...cards.map((card) => card.workerId)]));
        await this.cards.syncFromServer(cards, staying);
        for (const [workerId, pin] of this.store.pins.value) if (staying.has(workerId)) pins.set(workerId, pin);
        this.store.pins.value = pins;
        await this.store.pins.save();
      });
    });
  }

  /** Rejects when what is stored cannot be read, or another company's kiosk cannot be taken off the phone. */
  async configure(given: KioskConfig): Promise<void> {
    const next = { ...given, companyId: given.companyId || signedInCompanyId() };
    if (!(await this.initialize())) throw new Error('kiosk_storage_unreadable');
    await this.inRosterTurn(() => this.withSessionLock(() => this.replaceConfig(next)));
    this.listeners.tell(this.getStatus());
  }

  async setProject(projectId: string, projectName: string): Promise<void> {
    const companyId = signedInCompanyId();
    if (!(await this.initialize())) throw new Error('kiosk_storage_unreadable');
    await this.configure({ ...(this.ownStore()?.config.value ?? defaultConfig()), companyId, projectId, projectName });
  }

  /**
   * For a phone that its manager has left: the next roster brings the PINs and cards again. Whoever is present keeps his
   * until he has left, for nothing else ends his visit.
   */
  forgetRoster(): Promise<void> {
    return this.inRosterTurn(async () => {
      await this.withSessionLock(() => this.store.load());
      if (!this.store.config.value) return;
      await this.cards.initialize();
      await this.withSessionLock(async () => {
        const { log, pins } = this.store;
        const present = await this.findPresent();
        await this.cards.forgetCardsOfOthers(present);
        for (const workerId of pins.value.keys()) if (!present.has(workerId)) pins.value.delete(workerId);
        await pins.save();
        await log.clear();
      });
    });
  }

  getWorkerList(): KioskWorker[] {
    const pins = this.ownStore()?.pins.value;
    if (!pins) return [];
    const rowOf = ({ workerId: id, workerName: name }: { workerId: string; workerName: string }) => ({
      id,
      name,
      role: 'muncitor' as const,
      hasPin: pins.has(id),
      pinLength: pins.get(id)?.length,
      isCheckedIn: this.isWorkerCheckedIn(id),
    });
    const cards = this.cards.getAllCards();
    const withoutCard = [...pins.values()].filter((pin) => !cards.some((card) => card.workerId === pin.workerId));
    return [
      ...cards.map((card) => ({ ...rowOf(card), hasNfcCard: true, lastActivity: card.lastUsedAt })),
      ...withoutCard.map((pin) => ({ ...rowOf(pin), hasNfcCard: false })),
    ];
  }

  getActiveSessions(): KioskSession[] {
    return [...(this.ownStore()?.sessions.value.values() ?? [])].filter(isPresent);
  }

  /** The newest first. */
  getActivityLog(limit = 50): KioskActivityEntry[] {
    return [...(this.ownStore()?.log.value ?? [])].reverse().slice(0, limit);
  }

  isWorkerCheckedIn(workerId: string): boolean {
    const session = this.ownStore()?.sessions.value.get(workerId);
    return session !== undefined && isPresent(session);
  }

  getStatus(): KioskStatus {
    const config = this.ownStore()?.config.value ?? undefined;
    return {
      isInitialized: this.isInitialized,
      isConfigured: config !== undefined,
      nfcAvailable: this.cards.isAvailable(),
      activeSessionsCount: this.getActiveSessions().length,
      config,
    };
  }

  isConfigured(): boolean {
    return Boolean(this.ownStore()?.config.value?.projectId);
  }

  private recordOf({ id, name }: KioskRosterWorker, pin: string, key: string | undefined): KioskWorkerPin {
    const known = this.store.pins.value.get(id);
    const record = { ...newPinRecord(id, name, pin, key), earlier: known?.pin ? known : known?.earlier };
    this.hashing.set(
      record,
      singleFlight(() => hashPin(pin, record.salt)),
    );
    return record;
  }

  private async findPresent(): Promise<Set<string>> {
    const present = new Set<string>();
    for (const [workerId, session] of this.store.sessions.value) {
      if (!(await isForgotten(session))) present.add(workerId);
    }
    return present;
  }

  /** Answers who is present all the same. Of whoever left without his PIN nothing stays. */
  private async noteWhoIsOffRoster(known: ReadonlySet<string>): Promise<ReadonlySet<string>> {
    const sessions = this.store.sessions.value;
    const present = await this.findPresent();
    for (const [workerId, session] of sessions) {
      session.isOffRoster = !known.has(workerId);
      if (session.isOffRoster && !present.has(workerId)) sessions.delete(workerId);
    }
    await this.store.saveSessions();
    return new Set([...present].filter((workerId) => !known.has(workerId)));
  }

  private async forgetVisitor(workerId: string): Promise<void> {
    await this.cards.forgetServerCardsOf(workerId);
    if (this.store.pins.value.delete(workerId)) await this.store.pins.save();
  }

  private lastDepartureOf(workerId: string): { since: number | undefined; toldAt: number } | undefined {
    const log = this.ownStore()?.log.value ?? [];
    const last = log.findLast((entry) => entry.workerId === workerId && entry.action === 'check_out');
    if (!last) return undefined;
    const leftAt = asClockStandsNow(last.timestamp, last.clockOffsetMs);
    if (last.askedAt === undefined) return { since: leftAt, toldAt: leftAt };
    // Where nobody could tell when he had left, the entry has the time at which he was asked.
    const isKnown = last.askedAt !== last.timestamp;
    return { since: isKnown ? leftAt : undefined, toldAt: asClockStandsNow(last.askedAt, last.clockOffsetMs) };
  }

  private isOfAnotherCompany(): boolean {
    const config = this.store.config.value;
    // Once its manager's session has ended, the kiosk goes on.
    return config !== null && ![config.companyId, ''].includes(signedInCompanyId());
  }

  private ownStore(): KioskStore | null {
    return this.isInitialized && !this.isOfAnotherCompany() ? this.store : null;
  }

  /** Why nothing that is stored may be used now, if so. */
  private async findObstacle(): Promise<string | null> {
    if (!(await this.initialize())) return KIOSK_ERRORS.authentication;
    return this.isOfAnotherCompany() ? KIOSK_ERRORS.noProject : null;
  }

  /** A change that waited for its turn is made only for the company that asked for it. */
  private changeRoster(change: () => Promise<void>): Promise<void> {
    const companyId = signedInCompanyId();
    return this.inRosterTurn(async () => {
      if ((await this.findObstacle()) || companyId !== signedInCompanyId()) throw new Error('kiosk_unavailable');
      await change();
    });
  }

  private async replaceConfig(next: KioskConfig): Promise<void> {
    const { config } = this.store;
    const before = config.value;
    const changesHands = before !== null && before.companyId !== next.companyId;
    // The tables go first: at no moment is one company's name stored over another's people.
    if (changesHands) {
      await this.store.emptyTables();
      await this.cards.forgetCards();
    }
    config.value = next;
    if ((await config.save()) || !changesHands) return;
    config.value = before;
    throw new Error('kiosk_config_not_stored');
  }
}

function defaultConfig(): Omit<KioskConfig, 'companyId' | 'projectId' | 'projectName'> {
  return {
    deviceId: `kiosk-${phoneTime.now()}`,
    deviceName: 'Kiosk',
    requirePhoto: false,
    allowPinFallback: true,
    autoLogoutMinutes: 480,
  };
}

export const kioskService = new KioskService();
