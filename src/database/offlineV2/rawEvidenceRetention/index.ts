export {
  RAW_LOCATION_WITNESS_SCHEMA,
  RAW_RETENTION_COLUMNS,
  RAW_RETENTION_TABLES,
  RAW_SCHEMA_COLUMNS,
  rawRetentionIndexStatements,
  rawRetentionMigrationStatements,
} from '../schema/rawRetention';
export * from './conditions';
export * from './eligibility';
export * from './envelope';
export * from './rawLocation';
export * from './retirement';
