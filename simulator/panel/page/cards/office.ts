export { AccountCard } from './AccountCard';
export { DisputesCard } from './DisputesCard';
export { LeaveCard } from './LeaveCard';
