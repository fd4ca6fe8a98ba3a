export { QaRoute as default } from '@/screens/qa/QaRoute';
