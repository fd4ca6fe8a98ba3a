export { DebugScreen as default } from '@/screens/debug/DebugScreen';
