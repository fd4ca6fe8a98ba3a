export { Index as default } from '@/screens/session/EntryRoute';
