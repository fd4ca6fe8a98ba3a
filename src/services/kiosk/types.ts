import type { Lock } from '@/utils/time';

export type KioskAuthMethod = 'nfc' | 'pin';

export interface KioskConfig {
  deviceId: string;
  deviceName: string;
  /** Whose the kiosk is, with all that it has stored. */
  companyId: string;
  projectId: string;
  projectName: string;
  requirePhoto: boolean;
  allowPinFallback: boolean;
  /** Part of the stored record. It checks nobody out: a shift may be longer. */
  autoLogoutMinutes: number;
}

export interface KioskWorkerPin {
  workerId: string;
  workerName: string;
  /** The hash, never the PIN itself. Empty until it is hashed. */
  pin: string;
  salt?: string;
  /** By which the phone's own key tells that the PIN has not changed. */
  mark?: string;
  /** Until then, what he had before. */
  earlier?: KioskWorkerPin;
  /** How many digits the keypad waits for. */
  length?: number;
  createdAt: number;
}

export interface KioskSession {
  workerId: string;
  workerName: string;
  checkInTime: number;
  /** How far the office's time was ahead of the kiosk's then; absent where nobody knew. */
  clockOffsetMs?: number;
  localEntryId: string;
  projectId: string;
  projectName: string;
  authMethod: KioskAuthMethod;
  /** The office has taken him off the site since he came. What he is known by here goes when he does. */
  isOffRoster?: boolean;
}

export interface KioskActivityEntry {
  timestamp: number;
  /** When he showed himself again after a departure of which a killed kiosk had not heard. */
  askedAt?: number;
  /** As a session has it. */
  clockOffsetMs?: number;
  workerId: string;
  workerName: string;
  action: 'check_in' | 'check_out' | 'failed_auth';
  authMethod: KioskAuthMethod;
  details?: string;
}

export interface KioskPinAttempts {
  /** Wrong PINs since the last lock or success. */
  count: number;
  /** As the phone's clock had it, which anybody can set; 0 when never locked. What counts is `lock`. */
  lockedUntil: number;
  /** Missing on those of earlier versions. */
  lock?: Lock;
  lockoutCount: number;
}

export interface KioskStatus {
  isInitialized: boolean;
  /** There is a configuration, with or without a project. */
  isConfigured: boolean;
  nfcAvailable: boolean;
  activeSessionsCount: number;
  config?: KioskConfig;
}

/**
 * Whoever shows himself again so soon mostly wants to be sure that he was checked in, or out. Whoever leaves after more than a
 * day's work may have told the kiosk that he comes when he left, and come to the next one. Whoever came at its old site may have
 * come to the new one.
 */
export interface KioskQuestion {
  asks: 'isLeaving' | 'isBack' | 'isNextDay';
  /** When he came, or left; absent where only the core has noted it. */
  since?: number;
}

export interface KioskAuthResult {
  success: boolean;
  worker?: { id: string; name: string };
  isCheckOut?: boolean;
  hoursWorked?: number;
  error?: string;
  /** Nothing more is recorded before he has said yes. */
  question?: KioskQuestion;
  /** His last visit had no end, and the office will see to its hours. */
  isLastLeftToOffice?: true;
  /** The wait for a card was ended: there is nothing to tell. */
  cancelled?: true;
}

export interface KioskWorker {
  id: string;
  name: string;
  role: 'muncitor';
  hasNfcCard: boolean;
  hasPin: boolean;
  pinLength?: number;
  isCheckedIn: boolean;
  lastActivity?: number;
}

export interface KioskRosterWorker {
  id: string;
  name: string;
  /** In the clear, as the backend sends it. */
  pin?: string | null;
  nfcCardUid?: string | null;
}
