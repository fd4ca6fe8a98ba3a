export { Siguranta as default } from '@/screens/safety/Siguranta';
