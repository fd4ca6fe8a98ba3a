export { conversationWork } from './conversations';
export { dailyLogWork } from './dailyLogs';
export { equipmentWork } from './equipment';
export { taskWork } from './tasks';
