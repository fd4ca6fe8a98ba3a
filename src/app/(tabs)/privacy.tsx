export { PrivacyScreen as default } from '@/screens/profile/PrivacyScreen';
