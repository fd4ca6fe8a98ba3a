export * from './exchange';
export * from './media';
export * from './replies';
