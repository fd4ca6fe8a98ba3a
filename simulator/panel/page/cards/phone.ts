export { BatteryCard } from './BatteryCard';
export { CameraCard } from './CameraCard';
export { DeviceCard } from './DeviceCard';
export { LinksCard } from './LinksCard';
export { MotionCard } from './MotionCard';
export { PermissionsCard } from './PermissionsCard';
export { SharedCard } from './SharedCard';
export { StorageCard } from './StorageCard';
