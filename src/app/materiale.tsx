export { MaterialeScreen as default } from '@/screens/materials/MaterialeScreen';
