export { UnmatchedRouteScreen as default } from '@/screens/root/UnmatchedRouteScreen';
