export { conversationWork } from './conversations';
export { dailyLogWork } from './dailyLogs';
export { equipmentWork } from './equipment';
export { materialWork } from './materials';
export { taskWork } from './tasks';
