export { MessageContextRoute as default } from '@/screens/conversationLists/MessageContextScreen';
