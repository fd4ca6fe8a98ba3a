export * from './backgroundSyncTask';
export * from './module';
export * from './workSites';
