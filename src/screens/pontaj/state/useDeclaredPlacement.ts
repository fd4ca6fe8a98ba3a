/*
 * Holds the declared placement for a component: the synchronous value serves the first render, and
 * the stored one replaces it once it is loaded.
 */
import { useEffect, useState } from 'react';
import {
  activityPlacementService,
  type DeclaredActivityPlacement,
} from '@/services/timeTracking/activityPlacementService';

/** Where the worker says that he carries the phone. */
export function useDeclaredPlacement() {
  const [placement, setPlacement] = useState(() => activityPlacementService.getDeclaredPlacementSync());
  useEffect(() => {
    activityPlacementService
      .getDeclaredPlacement()
      .then(setPlacement, (error) => console.warn('[Pontaj] Failed to load declared placement:', error));
  }, []);
  // The screen shows the choice before it is stored; a failed write is logged and does not take
  // the choice back.
  const choose = (chosen: DeclaredActivityPlacement) => {
    setPlacement(chosen);
    activityPlacementService
      .setDeclaredPlacement(chosen)
      .catch((error) => console.warn('[Pontaj] Failed to persist declared placement:', error));
  };
  return { placement, choose };
}
