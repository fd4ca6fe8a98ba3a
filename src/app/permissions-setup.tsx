export { PermissionsSetupScreen as default } from '@/screens/session/PermissionsSetupScreen';
