export { conversationWork } from './conversations';
export { dailyLogWork } from './dailyLogs';
export { taskWork } from './tasks';
