import { useSyncExternalStore } from 'react';
import { followKiosk, readKiosk } from '@/store/openKiosk';

/** Whether the phone serves as a kiosk; null until it has said so. */
export const useIsKioskOpen = (): boolean | null => useSyncExternalStore(followKiosk, readKiosk, readKiosk);
