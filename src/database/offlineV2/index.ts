export { runAtomicTransaction, runQueuedWrite } from '../atomicTransaction';
export * from './client';
export { OperationJournalRepository } from './journal';
export { captureLegacyOwnerBeforeAuthChange, LegacyTenantScopeHold } from './legacyOwner';
export {
  assertMigrationChainIsContinuous,
  getMigrationPlan,
  getRollbackPlan,
  OFFLINE_V2_MIGRATIONS,
  type OfflineV2Migration,
} from './migrations';
export * from './retention';
export * from './safetyOutbox';
export { getBaseSchemaStatements, OFFLINE_V2_DB_NAME, OFFLINE_V2_SCHEMA_VERSION, PRAGMA_STATEMENTS } from './schema';
export * from './store';
export type * from './types';
