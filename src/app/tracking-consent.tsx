export { TrackingConsentScreen as default } from '@/screens/session/TrackingConsentScreen';
