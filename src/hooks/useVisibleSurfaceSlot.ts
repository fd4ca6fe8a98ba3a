import { useEffect } from 'react';
import { routeVisibilityService, type SurfaceKind } from '@/services/foundation/routeVisibilityService';

const writers = {
  banner: (...claim) => routeVisibilityService.setBanner(...claim),
  modal: (...claim) => routeVisibilityService.setModal(...claim),
  dialog: (...claim) => routeVisibilityService.setDialog(...claim),
} satisfies Record<SurfaceKind, typeof routeVisibilityService.setBanner>;

/** Says that the calling component shows something over the screen, for as long as it has an id. */
export function useVisibleSurfaceSlot(kind: SurfaceKind, slot: string, id: string | null, priority: number): void {
  useEffect(() => {
    writers[kind](slot, id, priority);
    return () => writers[kind](slot, null, priority);
  }, [kind, slot, id, priority]);
}
