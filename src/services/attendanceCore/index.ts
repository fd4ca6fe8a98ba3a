export * from './module';
export * from './workSites';
