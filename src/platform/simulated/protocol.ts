import type { ActivityRecognitionNativeModule } from '../activityRecognitionCore/activityRecognitionCore.types';
import type { AppStateName } from '../appState/appState.types';
import type { PrivacySensingPermission } from '../attendanceCore/attendanceCore.types';
import type { PhoneCamera } from '../camera/camera.types';
import type { CrashEvent } from '../crashReporting/crashReporting.types';
import type { DevicePort } from '../device/device.types';
import type { DocumentPdfModule } from '../documentPdf/documentPdf.types';
import type { FileStore } from '../files/files.types';
import type { HapticNotice, Impact } from '../haptics/haptics.types';
import type { PlainKeyValueStore } from '../keyValue/keyValue.types';
import type { LocationPort, Position } from '../location/location.types';
import type { MapPacksPort } from '../mapPacks/mapPacks.types';
import type { MotionSensor } from '../motion/motion.types';
import type { NetworkState } from '../network/network.types';
import type { NfcReader } from '../nfc/nfc.types';
import type {
  ForegroundPresentation,
  NotificationService,
  NotificationTap,
  ShownNotification,
} from '../notifications/notifications.types';
import type { PermissionsPort } from '../permissions/permissions.types';
import type { PhoneSettingsPort } from '../phoneSettings/phoneSettings.types';
import type { SavedFilesPort } from '../savedFiles/savedFiles.types';
import type { SecureStore } from '../secureStore/secureStore.types';
import type { SharePort } from '../share/share.types';
import type { SqlChange, SqliteOpenOptions, SqlValue } from '../sqlite/sqlite.types';
import type { UpdatesPort } from '../updates/updates.types';
import type { ServerTimeAnchor } from './clockReading';
import type { Movement } from './gaits';
import type { StorageFault } from './storageFault.types';

/** Databases by number, since a connection cannot travel. */
export interface RemoteDatabases {
  open(name: string, options?: SqliteOpenOptions): Promise<{ connection: number; databasePath: string }>;
  exec(connection: number, sql: string): Promise<void>;
  run(connection: number, sql: string, params?: readonly SqlValue[]): Promise<SqlChange>;
  first(connection: number, sql: string, params?: readonly SqlValue[]): Promise<unknown>;
  all(connection: number, sql: string, params?: readonly SqlValue[]): Promise<unknown[]>;
  applyKey(connection: number, hexKey: string): Promise<void>;
  attach(connection: number, path: string, schemaName: string, hexKey: string): Promise<void>;
  exportInto(connection: number, schemaName: string): Promise<void>;
  assertFileIdentity(connection: number): Promise<void>;
  close(connection: number): Promise<void>;
}

export type HapticEntry =
  | { kind: 'impact'; style: Impact }
  | { kind: 'selection' }
  | { kind: 'notification'; notice: HapticNotice }
  | { kind: 'vibrate'; pattern: readonly number[] };

export interface BatteryReading {
  level: number | null;
  isPluggedIn: boolean;
  isLowPowerMode: boolean;
}

/** What the application can ask of the simulated phone. Arguments and answers are plain data. */
export interface PhoneServices {
  keyValue: Omit<PlainKeyValueStore, 'update'>;
  secureStore: SecureStore;
  files: Omit<FileStore, 'documentsDirectory'>;
  storage: { availableBytes(): Promise<number> };
  databases: RemoteDatabases;
  permissions: PermissionsPort;
  camera: PhoneCamera;
  battery: { read(): Promise<BatteryReading> };
  nfc: NfcReader;
  share: SharePort;
  savedFiles: SavedFilesPort & {
    /** Whether the worker picks a folder, as Android asks him to. */
    pickFolder(): Promise<boolean>;
  };
  documentPdf: DocumentPdfModule;
  screenReader: { isOn(): Promise<boolean> };
  location: Omit<LocationPort, 'watch'> & {
    watch(options: Parameters<LocationPort['watch']>[0]): Promise<number>;
    unwatch(watch: number): Promise<void>;
  };
  notifications: Omit<NotificationService, 'setForegroundRule' | 'onReceived' | 'onTapped'>;
  phoneSettings: PhoneSettingsPort;
  mapPacks: MapPacksPort & {
    /** What the renderer draws from: out of a pack, else from the network, else a failure. */
    load(url: string): Promise<Uint8Array>;
  };
  links: {
    initialUrl(): Promise<string | null>;
    canOpen(url: string): Promise<boolean>;
    open(url: string): Promise<void>;
  };
  updates: Pick<UpdatesPort, 'check' | 'fetch' | 'reload'>;
  network: { fetch(): Promise<NetworkState> };
  application: {
    /** Push messages wake the application for these names also after its process has ended. */
    registerPushTask(name: string): Promise<void>;
    /** Whether the worker can see the screen, e.g. a browser tab in front. */
    setVisible(visible: boolean): Promise<void>;
  };
  startupTrail: { append(line: string): Promise<void>; beginRun(): Promise<void> };
  /** The members of the native attendance core that this phone has. */
  attendanceCore: Record<string, (...args: unknown[]) => Promise<unknown>>;
  activityRecognitionCore: Required<ActivityRecognitionNativeModule>;
  records: {
    crash(event: CrashEvent): Promise<void>;
    haptic(entry: HapticEntry): Promise<void>;
  };
}

/** What the application must know at once: sent before it starts, and again at every change. */
export interface PhoneState {
  time: {
    /** How far the simulated time has been moved ahead of the computer's. */
    aheadMs: number;
    /** By how much the phone's wall clock is wrong. */
    wallErrorMs: number;
    /** Whether it is being moved on, and another step follows at once. */
    isSkipped: boolean;
    /** Since the phone was switched on, at the moment of telling. */
    elapsedMs: number;
    /** That moment, by the computer's clock. */
    toldAt: number;
    /** How often it was switched on. */
    bootCount: number;
  };
  /** Null on a phone without the native attendance core. */
  attendanceCore: {
    constants: Record<string, unknown>;
    operations: string[];
    anchor: ServerTimeAnchor | null;
  } | null;
  hasPdfModule: boolean;
  hasActivityRecognitionCore: boolean;
  appState: AppStateName;
  network: NetworkState;
  motion: Movement & { missingSensors: MotionSensor[]; mayCountSteps: boolean };
  device: {
    os: ReturnType<DevicePort['os']>;
    hardware: ReturnType<DevicePort['hardware']>;
    isPhysical: boolean | null;
    environmentName: ReturnType<DevicePort['environmentName']>;
    build: ReturnType<DevicePort['build']>;
    update: ReturnType<DevicePort['update']>;
    configurationExtras: Record<string, unknown>[];
    environment: Record<string, string | undefined>;
    languages: string[];
  };
  folders: { databases: string; documents: string; cache: string };
  startupTrail: string[][];
  storageFaults: StorageFault[];
}

export interface PhoneEvents {
  position: { watch: number; position: Position };
  notificationReceived: ShownNotification;
  notificationTapped: NotificationTap;
  link: string;
  jolt: 'fall' | 'stumble';
  batteryLevel: number | null;
  lowPowerMode: boolean;
  screenReaderChanged: boolean;
  attendancePrivacyChanged: PrivacySensingPermission;
}

/** What the phone asks of the running application. */
export interface PhoneQuestions {
  presentNotification: { data: ShownNotification; answer: ForegroundPresentation };
  /** Answers whether the application took the key. */
  backKey: { data: null; answer: boolean };
  /** Whether a request of the application is under way. */
  awaitsAnswers: { data: null; answer: boolean };
  /** Whether its connection to the backend is lost, and will be back by itself. */
  isReconnecting: { data: null; answer: boolean };
  runTask: { data: { name: string; data: Record<string, unknown> }; answer: unknown };
}

export interface PlainError {
  message: string;
  code?: string;
}

export type MessageToPhone =
  | { call: number; service: string; operation: string; args: unknown[] }
  | { answer: number; value?: unknown; error?: PlainError };

export type MessageFromPhone =
  | { reply: number; value?: unknown; error?: PlainError }
  | { state: Partial<PhoneState> }
  | { event: keyof PhoneEvents; data: unknown }
  | { ask: number; question: keyof PhoneQuestions; data: unknown };

export function toPlainError(error: unknown): PlainError {
  if (!(error instanceof Error)) return { message: String(error) };
  const code = (error as { code?: unknown }).code;
  return typeof code === 'string' ? { message: error.message, code } : { message: error.message };
}

export function fromPlainError({ message, code }: PlainError): Error {
  return Object.assign(new Error(message), code === undefined ? {} : { code });
}
