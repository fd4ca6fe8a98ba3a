export { InviteRedirectScreen as default } from '@/screens/session/InviteRedirectScreen';
