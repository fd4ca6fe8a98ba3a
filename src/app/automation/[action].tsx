export { AutomationActionRouteScreen as default } from '@/screens/automation/AutomationActionRouteScreen';
