export { UtilajeScreen as default } from '@/screens/machines/list/UtilajeScreen';
