export interface Position {
  latitude: number;
  longitude: number;
  accuracy: number | null;
  altitude: number | null;
  speed: number | null;
  heading: number | null;
  /** When it was measured. */
  timestamp: number;
  mocked?: boolean;
}

export type LocationAccuracy = 'low' | 'balanced' | 'high';

export interface LocationPort {
  /** Fails after ten seconds, or after as long as is asked for. */
  current(options?: { accuracy?: LocationAccuracy; limitMs?: number }): Promise<Position>;
  lastKnown(): Promise<Position | null>;
  /** Which sources of a position are switched on. */
  providers(): Promise<{ gpsAvailable: boolean; networkAvailable: boolean }>;
  watch(
    options: { accuracy?: LocationAccuracy; intervalMs?: number; distanceMeters?: number },
    listener: (position: Position) => void,
  ): Promise<{ remove(): void }>;
}
