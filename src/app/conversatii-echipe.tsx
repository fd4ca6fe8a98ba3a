export { TeamConversationScreen as default } from '@/screens/teamConversation/TeamConversationScreen';
