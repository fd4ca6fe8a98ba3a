import type {
  WorkerNoticeAcknowledgment,
  WorkerNoticeChoice,
  WorkerNoticeStatus,
} from '@/services/workerSession/workerNoticeClient';
import type { CompleteSessionOwner } from './owner';
import type { WaitingAttendance } from './partners';

export type { WorkerNoticeChoice, WorkerNoticeStatus };

/** The signed-in worker, as stored beside the session. */
export interface AuthUser {
  id: string;
  /** The same as `id`. */
  workerId: string;
  email: string;
  name: string;
  role: string;
  companyId: string;
  companyName?: string;
  sessionGeneration?: number;
  phone?: string;
}

/** Whose session it is: every queue, cache and record of one session carries these four. */
export interface WorkerSessionSnapshot {
  sessionToken: string;
  companyId: string;
  workerId: string;
  sessionGeneration: number;
}

/** Unverified: the server could not be asked about the session, or had no word on it. */
export type AuthValidationStatus = 'verified_online' | 'offline_restored_unverified' | 'needs_relogin';

export interface AuthFields {
  user: AuthUser | null;
  /** A session is held, verified or not. */
  isAuthenticated: boolean;
  /** The stored session is being restored: nobody knows yet who is signed in. */
  isLoading: boolean;
  /** Set only by sessions of the first versions, which have no session token. */
  token: string | null;
  sessionToken: string | null;
  /** Epoch milliseconds; null while unknown. */
  sessionExpiresAt: number | null;
  workerId: string | null;
  /** Counts the accepted sign-ins of this installation. */
  sessionGeneration: number | null;
  /** The session is held, but the worker has to sign in again. */
  needsReLogin: boolean;
  /** While nobody is signed in: the last session ended because its worker is no longer with the firm. */
  isDismissed: boolean;
  authValidationStatus: AuthValidationStatus | null;
  upgradeRequired: boolean;
  minimumVersion: string | null;
  upgradeMessage: string | null;
  /** Null while unknown; false when the worker has to choose; true when a choice stands, whichever it is. */
  hasTrackingConsent: boolean | null;
  trackingConsentAccepted: boolean | null;
  trackingConsentVersion: string | null;
  workerNotice: WorkerNoticeStatus | null;
}

/** Whose place a link's worker would take on this phone. */
export interface OtherWorker {
  holder: CompleteSessionOwner;
  /** Null where he is signed in no more, and only his attendance is still here. */
  signedIn: string | null;
  invited: string;
  waiting: WaitingAttendance;
}

export interface TokenSignInResult {
  success: boolean;
  /** For the worker to read. */
  error?: string;
  errorCode?: string;
  clerkSignInToken?: unknown;
  /** With the code "other_worker_signed_in". */
  otherWorker?: OtherWorker;
}

export type NoticeAcknowledgmentInput = Omit<WorkerNoticeAcknowledgment, 'deviceInfo'>;

export interface AuthActions {
  /** Rejects with a message to show. */
  login(email: string, password: string): Promise<void>;
  /** Always rejects: there is no demonstration sign-in. */
  loginAsDemo(role: string): Promise<void>;
  /**
   * Never rejects. Anybody may have sent the link: over a worker who is signed in, or who was here last and whose
   * attendance still waits on this phone, it signs in only with `takesOver`, once whoever holds the phone has agreed.
   * Until then nothing changes, and the link stays good.
   */
  loginWithToken(token: string, options?: { takesOver?: boolean }): Promise<TokenSignInResult>;
  /** True only when the server accepted the session. */
  refreshSession(): Promise<boolean>;
  clearNeedsReLogin(): void;
  /** For services that learn that the server no longer accepts this worker. Never rejects. */
  markSessionInvalid(reason?: string): Promise<void>;
  /** Renews a session that soon expires and warns the worker. Never rejects. */
  checkTokenExpiry(): Promise<void>;
  isTokenExpired(): boolean;
  /**
   * Never rejects, and never deletes attendance that the server has not received. `keepLocalData` is for a worker who
   * signs in again at once: everything on the phone stays, the unsent samples of positions and activity included.
   */
  logout(options?: { keepLocalData?: boolean }): Promise<void>;
  loadStoredAuth(): Promise<void>;
  loadTrackingConsent(): Promise<void>;
  /** Rejects with a message to show. */
  setTrackingConsent(trackingAccepted: boolean, version: string): Promise<void>;
  clearTrackingConsent(): Promise<void>;
  acknowledgeWorkerNotice(input: NoticeAcknowledgmentInput): Promise<WorkerNoticeStatus>;
  /** Also where the notice is published and cannot be opened or sent: attendance by hand waits for no network. */
  continueWithoutPublishedNotice(): Promise<void>;
}

export type AuthState = AuthFields & AuthActions;
