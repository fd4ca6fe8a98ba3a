export { AutomationStatusScreen as default } from '@/screens/automation/AutomationStatusScreen';
