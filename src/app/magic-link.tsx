export { MagicLinkScreen as default } from '@/screens/session/MagicLinkScreen';
