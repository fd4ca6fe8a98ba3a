export { AccountCard } from './AccountCard';
export { DisputesCard } from './DisputesCard';
export { HoursCard } from './HoursCard';
export { LeaveCard } from './LeaveCard';
