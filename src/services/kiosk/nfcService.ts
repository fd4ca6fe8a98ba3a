import { type NfcReader, nfc } from '#platform/nfc';
import { singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { leftOfWait, phoneTime, timers } from '@/utils/time';
import { storedTable } from './storedValue';

export interface NfcCardMapping {
  /** Lower-case hex. */
  uid: string;
  workerId: string;
  workerName: string;
  registeredAt: number;
  lastUsedAt?: number;
  source: 'local' | 'server';
}

export interface NfcStatus {
  isSupported: boolean;
  isEnabled: boolean;
  isReading: boolean;
}

/** A read that `stopReading` ended is nobody's failure. */
type NfcFailure = { success: false; error: string; cancelled?: true };
export type NfcReadResult = { success: true; uid: string; techType: string } | NfcFailure;
export type NfcIdentifyResult = { success: true; worker: { id: string; name: string; cardUid: string } } | NfcFailure;

type ServerCard = Pick<NfcCardMapping, 'uid' | 'workerId' | 'workerName'> & { registeredAt?: number };

const SAVE_INTERVAL_MS = 30_000;
const NOT_READ = 'Nu s-a putut citi cardul';
export const READ_CANCELLED: NfcFailure = { success: false, error: NOT_READ, cancelled: true };

const failed = (error: string): NfcFailure => ({ success: false, error });
const ignore = () => undefined;

/** Reads the identifiers of workers' cards, and knows whose they are. Nothing is read from or written to a card. */
export class NFCService {
  private readonly cards = storedTable<NfcCardMapping>('@nfc_card_mappings');
  private readonly listeners = new Listeners<[NfcStatus]>();
  private reader: NfcReader | null = null;
  private readerStarted: Promise<void> | null = null;
  private isInitialized = false;
  private isSupported = false;
  private isEnabled = false;
  private read: { cancel(): void } | null = null;
  /** The reader takes one request at a time. */
  private readerFree: Promise<void> = Promise.resolve();
  private isDirty = false;
  private saveTimer: ReturnType<typeof timers.setTimeout> | null = null;
  private lastSavedAt = 0;

  /** The listener hears of the status at once, and then of every change. */
  subscribe(listener: (status: NfcStatus) => void): () => void {
    attempt(() => listener(this.getStatus()));
    return this.listeners.add(listener);
  }

  /** Answers whether NFC is supported. While the stored cards cannot be read it answers no, and tries again next time. */
  readonly initialize = singleFlight(async (): Promise<boolean> => {
    if (this.isInitialized) return this.isSupported;
    this.readerStarted ??= this.startReader();
    await this.readerStarted;
    if (!(await this.loadCards())) return false;
    this.isInitialized = true;
    this.listeners.tell(this.getStatus());
    return this.isSupported;
  });

  /** False when they cannot be read. A phone without a reader has no use for them. */
  async loadCards(): Promise<boolean> {
    try {
      if (this.reader) await this.cards.load();
      return true;
    } catch {
      return false;
    }
  }

  async startReading(): Promise<NfcReadResult> {
    const { reader } = this;
    if (!reader || !this.isSupported) return failed('NFC nu este disponibil pe acest dispozitiv');
    // It may have been switched on since.
    if (!this.isEnabled) this.isEnabled = await reader.isEnabled().catch(() => false);
    if (!this.isEnabled) return failed('NFC este dezactivat. Activează-l din setări.');
    if (this.read) return failed('Citirea NFC este deja în curs');

    const read = { cancel: () => {} };
    const cancelled = new Promise<NfcFailure>((resolve) => {
      read.cancel = () => resolve(READ_CANCELLED);
    });
    this.read = read;
    this.listeners.tell(this.getStatus());
    await this.readerFree;
    const result = this.read === read ? await Promise.race([cancelled, readTag(reader)]) : READ_CANCELLED;
    if (this.read !== read) return READ_CANCELLED;
    void this.stopReading();
    return result;
  }

  async stopReading(): Promise<void> {
    const { reader, read } = this;
    if (!reader || !read) return;
    this.read = null;
    read.cancel();
    this.readerFree = reader.cancelRequest().catch(ignore);
    this.listeners.tell(this.getStatus());
    await this.readerFree;
  }

  async readAndIdentify(): Promise<NfcIdentifyResult> {
    const read = await this.startReading();
    return read.success ? this.identifyWorker(read.uid) : read;
  }

  async identifyWorker(uid: string): Promise<NfcIdentifyResult> {
    if (!(await this.loadCards())) return failed(NOT_READ);
    const card = this.cards.value.get(uid.toLowerCase());
    if (!card) return failed('Card neînregistrat. Contactează administratorul.');
    card.lastUsedAt = phoneTime.now();
    this.saveLater();
    return { success: true, worker: { id: card.workerId, name: card.workerName, cardUid: card.uid } };
  }

  /** False for a card that is another worker's. */
  async registerCard(cardUid: string, workerId: string, workerName: string): Promise<boolean> {
    if (!(await this.loadCards())) return false;
    const uid = cardUid.toLowerCase();
    const holder = this.cards.value.get(uid)?.workerId ?? workerId;
    if (holder !== workerId) return false;
    this.cards.value.set(uid, { uid, workerId, workerName, registeredAt: phoneTime.now(), source: 'local' });
    await this.save();
    return true;
  }

  async unregisterCard(uid: string): Promise<boolean> {
    if (!(await this.loadCards())) return false;
    this.cards.value.delete(uid.toLowerCase());
    await this.save();
    return true;
  }

  /**
   * Replaces the cards that came from the server; those registered here stay unless the server names them, and so do the
   * cards of `staying` workers.
   */
  async syncFromServer(listed: readonly ServerCard[], staying: ReadonlySet<string> = new Set()): Promise<void> {
    if (!(await this.loadCards())) throw new Error('nfc_cards_unreadable');
    const cards = this.cards.value;
    const listedUids = new Set(listed.map(({ uid }) => uid.toLowerCase()));
    for (const { workerId, workerName, ...card } of listed) {
      const uid = card.uid.toLowerCase();
      const known = cards.get(uid);
      const registeredAt = card.registeredAt ?? known?.registeredAt ?? phoneTime.now();
      cards.set(uid, { uid, workerId, workerName, registeredAt, lastUsedAt: known?.lastUsedAt, source: 'server' });
    }
    for (const [uid, { source, workerId }] of cards) {
      if (source === 'server' && !listedUids.has(uid) && !staying.has(workerId)) cards.delete(uid);
    }
    await this.save();
  }

  async forgetCardsOfOthers(known: ReadonlySet<string>): Promise<void> {
    if (!(await this.loadCards())) throw new Error('nfc_cards_unreadable');
    const cards = this.cards.value;
    for (const [uid, { workerId }] of cards) if (!known.has(workerId)) cards.delete(uid);
    await this.save();
  }

  /** Those registered here stay. */
  async forgetServerCardsOf(workerId: string): Promise<void> {
    const cards = this.cards.value;
    for (const [uid, card] of cards) if (card.source === 'server' && card.workerId === workerId) cards.delete(uid);
    await this.save();
  }

  /** Rejects when the stored cards stay. */
  forgetCards(): Promise<void> {
    return this.cards.clear();
  }

  /** The last of the worker's cards. */
  getCardByWorkerId(workerId: string): NfcCardMapping | undefined {
    return this.getAllCards()
      .reverse()
      .find((card) => card.workerId === workerId);
  }

  getAllCards(): NfcCardMapping[] {
    return [...this.cards.value.values()];
  }

  getStatus(): NfcStatus {
    return { isSupported: this.isSupported, isEnabled: this.isEnabled, isReading: this.read !== null };
  }

  isAvailable(): boolean {
    return this.isSupported && this.isEnabled;
  }

  async openSettings(): Promise<void> {
    await this.reader?.openSettings().catch(ignore);
  }

  async flushPendingSave(): Promise<void> {
    timers.clearTimeout(this.saveTimer);
    this.saveTimer = null;
    if (this.isDirty) await this.save();
  }

  private async startReader(): Promise<void> {
    try {
      this.reader = await nfc.loadReader();
      if (!(await this.reader.isSupported())) return;
      await this.reader.start();
      this.isEnabled = await this.reader.isEnabled();
      this.isSupported = true;
    } catch {
      // The kiosk works by PIN alone.
    }
  }

  /** A use changes nothing but a time, which is not worth a write for each worker of a queue. */
  private saveLater(): void {
    this.isDirty = true;
    const delay = leftOfWait({ since: this.lastSavedAt, lengthMs: SAVE_INTERVAL_MS });
    this.saveTimer ??= timers.setTimeout(() => void this.flushPendingSave(), delay);
  }

  private async save(): Promise<void> {
    this.isDirty = false;
    if (await this.cards.save()) this.lastSavedAt = phoneTime.now();
    else this.isDirty = true;
  }
}

async function readTag(reader: NfcReader): Promise<NfcReadResult> {
  try {
    const tag = await reader.requestTag();
    if (!tag?.id) return failed(NOT_READ);
    return { success: true, uid: tag.id.toLowerCase(), techType: tag.technologies[0] ?? 'Unknown' };
  } catch (error) {
    return failed((error as Partial<Error> | null)?.message || 'Eroare la citirea cardului NFC');
  }
}

export const nfcService = new NFCService();
