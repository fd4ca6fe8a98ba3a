export { redirectSystemPath } from '@/startup/routerLinks';
