export type * from './commands';
export type * from './documents';
export type * from './field';
export type * from './media';
export type * from './outboxes';
export type * from './pull';
export type * from './scope';
