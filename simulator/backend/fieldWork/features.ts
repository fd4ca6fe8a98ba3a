export { conversationWork } from './conversations';
export { dailyLogWork } from './dailyLogs';
