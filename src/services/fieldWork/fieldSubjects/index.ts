export * from './equipmentWords';
export * from './status';
export * from './syncState';
export * from './wording';
