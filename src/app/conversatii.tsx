export { InboxRoute as default } from '@/screens/conversationLists/InboxScreen';
