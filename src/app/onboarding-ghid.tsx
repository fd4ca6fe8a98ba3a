export { OnboardingGhidScreen as default } from '@/screens/session/OnboardingGhidScreen';
