export { seedMaterialCatalog } from './materialCatalog';
export { seedOfficePapers } from './officePapers';
export { seedPastWork } from './pastWork';
export { seedWorkerRequests } from './workerRequests';
