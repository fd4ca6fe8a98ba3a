export interface NfcTag {
  /** The identifier's bytes in hex, of either case; null for a tag that tells none. */
  id: string | null;
  technologies: string[];
}

export interface NfcReader {
  isSupported(): Promise<boolean>;
  start(): Promise<void>;
  isEnabled(): Promise<boolean>;
  /** Waits without a limit for a tag of any kind that workers' cards are. Rejects when the request is cancelled. */
  requestTag(): Promise<NfcTag | null>;
  /** Also lets go of a tag that was read. */
  cancelRequest(): Promise<void>;
  openSettings(): Promise<void>;
}

export interface NfcPort {
  /** Rejects in a build without the reader. */
  loadReader(): Promise<NfcReader>;
}
