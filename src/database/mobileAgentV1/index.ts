export * from './capabilityManifest';
export { MobileAgentV1SqliteClient, mobileAgentV1SqliteClient } from './client';
export * from './constants';
export { MobileAgentV1Store, mobileAgentV1Store } from './store';
export * from './typeLists';
export type * from './types';
