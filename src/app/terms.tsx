export { TermsScreen as default } from '@/screens/session/TermsScreen';
