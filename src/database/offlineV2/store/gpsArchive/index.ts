export * from './candidates';
export * from './chunks';
export * from './evidence';
export * from './livePulse';
export type * from './rows';
export * from './streams';
