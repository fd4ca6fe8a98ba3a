export { NotificariScreen as default } from '@/screens/notifications/NotificariScreen';
