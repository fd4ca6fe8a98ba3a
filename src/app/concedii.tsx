export { ConcediiScreen as default } from '@/screens/leave/ConcediiScreen';
