import { copy, mobileLanguageReady } from '@/i18n';
import { getNotifications } from './service';

export const NOTIFICATION_CHANNELS = {
  default: 'default',
  tracking: 'tracking',
  safety: 'safety',
  geofenceEnter: 'geofence_enter',
  geofenceExit: 'geofence_exit',
  geofenceTransition: 'geofence_transition',
} as const;

export type NotificationChannelId = (typeof NOTIFICATION_CHANNELS)[keyof typeof NOTIFICATION_CHANNELS];

/** The patterns wait and shake in turn. */
const CHANNELS: readonly {
  id: NotificationChannelId;
  name: string;
  vibrationPattern?: number[];
  isPrivate?: boolean;
}[] = [
  // It brings the office's messages, which are for the worker alone.
  { id: 'default', name: 'Generale', isPrivate: true },
  { id: 'tracking', name: 'Pontaj' },
  { id: 'safety', name: 'Siguranță' },
  { id: 'geofence_enter', name: 'Sosire la locul de muncă', vibrationPattern: [0, 160, 90, 220] },
  { id: 'geofence_exit', name: 'Plecare de la locul de muncă', vibrationPattern: [0, 70, 70, 70, 70, 180] },
  { id: 'geofence_transition', name: 'Schimbarea locului de muncă', vibrationPattern: [0, 120, 70, 120] },
];

/** Creates the channels, or names them anew in the worker's language. */
export async function ensureNotificationChannels(): Promise<void> {
  await mobileLanguageReady;
  const service = getNotifications();
  if (!service) return;
  for (const { id, name, ...channel } of CHANNELS) {
    await service.setChannel(id, { ...channel, name: copy(name) });
  }
}
