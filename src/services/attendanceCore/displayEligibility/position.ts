/** A position as screens and the attendance mode service take it. */
export interface DisplayPosition {
  /** By the privacy clock. */
  timestamp: number;
  coords: {
    latitude: number;
    longitude: number;
    accuracy: number | null;
    altitude: number | null;
    altitudeAccuracy: number | null;
    heading: number | null;
    speed: number | null;
  };
}
