export * from './exchange';
export * from './inbox';
export * from './media';
export * from './replies';
