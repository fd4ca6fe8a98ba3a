export { PontajScreen as default } from '@/screens/pontaj/PontajScreen';
