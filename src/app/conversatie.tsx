export { ConversationRoute as default } from '@/screens/conversation/ConversationRoute';
