export type PermissionName =
  'locationForeground' | 'locationBackground' | 'activityRecognition' | 'notifications' | 'camera' | 'microphone';

export interface PermissionAnswer {
  status: 'granted' | 'denied' | 'undetermined';
  canAskAgain: boolean;
  /** Location only: whether the worker allowed the exact position. Null where the phone does not tell. */
  accuracy?: 'fine' | 'coarse' | 'none' | null;
}

export interface PermissionsPort {
  get(name: PermissionName): Promise<PermissionAnswer>;
  /** A second refusal is for good: from then on Android answers without a word. */
  request(name: PermissionName): Promise<PermissionAnswer>;
  /** Whether location is switched on for the whole phone. */
  locationServicesEnabled(): Promise<boolean>;
}
