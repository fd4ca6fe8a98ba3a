export type BatteryState = 'unplugged' | 'charging' | 'full' | 'unknown';

export interface BatteryPort {
  /** From 0 to 1; null without a reading. */
  level(): Promise<number | null>;
  state(): Promise<BatteryState>;
  isLowPowerMode(): Promise<boolean>;
  /** Both answer their stop, and tell changes only. */
  onLevel(listener: (level: number | null) => void): () => void;
  onLowPowerMode(listener: (isOn: boolean) => void): () => void;
}
