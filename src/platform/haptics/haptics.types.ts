export type Impact = 'light' | 'medium' | 'heavy';
export type HapticNotice = 'success' | 'warning' | 'error';

/** Nothing here throws or rejects: no outcome may depend on whether a phone can shake. */
export interface HapticsPort {
  impact(style: Impact): void;
  selection(): void;
  notification(kind: HapticNotice): void;
  /** Pairs of wait and vibrate, in milliseconds, the first a wait. */
  vibrate(pattern: readonly number[]): void;
}
