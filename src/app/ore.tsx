export { OreScreen as default } from '@/screens/hours/OreScreen';
