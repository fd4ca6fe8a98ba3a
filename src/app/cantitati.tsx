export { CantitatiScreen as default } from '@/screens/quantities/CantitatiScreen';
