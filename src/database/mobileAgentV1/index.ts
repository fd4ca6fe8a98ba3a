export * from './capabilityManifest';
export * from './constants';
export * from './typeLists';
export type * from './types';
