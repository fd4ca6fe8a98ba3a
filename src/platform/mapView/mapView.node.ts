import { useEffect } from 'react';
import type { MapViewProps } from './mapView.types';

export type * from './mapView.types';

/** Nothing draws under Node, as on a phone whose renderer does not start. */
export function MapView({ onFailed }: MapViewProps): null {
  useEffect(() => onFailed(), [onFailed]);
  return null;
}
