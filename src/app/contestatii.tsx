export { ContestatiiScreen as default } from '@/screens/disputes/ContestatiiScreen';
