export { seedConversations } from './conversations';
export { seedEquipment } from './equipment';
export { seedKiosk } from './kiosk';
export { seedMaterialCatalog } from './materialCatalog';
export { seedOfficePapers } from './officePapers';
export { seedPastWork } from './pastWork';
export { seedTasks } from './tasks';
export { seedWorkerRequests } from './workerRequests';
