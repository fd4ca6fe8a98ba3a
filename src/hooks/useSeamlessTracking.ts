/*
 * Ties one attendance controller to the component that shows it. The controller's view comes out
 * as a snapshot that redraws the component, while the signed-in owner, the configuration and the
 * bootstrap data go back in after each render. The caller gets the view together with the
 * controller's actions.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { readTrackingOwner, SeamlessTrackingController } from '@/services/autoTracking/controller';
import { useAuthStore } from '@/store/authStore';
import { isRealWorker } from '@/store/signedIn';
import { useMobileSessionBootstrap } from './useMobileSessionBootstrap';
import { usePontajConfig } from './usePontajConfig';

/** Automatic attendance, as long as the component is shown. */
export function useSeamlessTracking() {
  const [controller] = useState(() => new SeamlessTrackingController());
  const view = useSyncExternalStore(controller.subscribe, controller.getView);
  const owner = useAuthStore(useShallow(readTrackingOwner));
  const config = usePontajConfig();
  const bootstrap = useMobileSessionBootstrap({
    enabled: isRealWorker(owner.workerId),
    recentEntryLimit: 14,
    projectLimit: 100,
  });

  // There is no dependency list, so the controller is handed the current inputs after every
  // render.
  useEffect(() => controller.show({ owner, config, bootstrap }));
  useEffect(() => () => controller.stop(), [controller]);

  return useMemo(() => {
    const { manualCheckIn, manualCheckOut, enableTracking, disableTracking, checkLocation, retryConfigLoad } =
      controller;
    return {
      ...view,
      manualCheckIn,
      manualCheckOut,
      enableTracking,
      disableTracking,
      checkLocation,
      retryConfigLoad,
    };
  }, [controller, view]);
}
