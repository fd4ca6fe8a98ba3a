export { AccountCard } from './AccountCard';
export { AgentCard } from './AgentCard';
export { AgentOutboxesCard } from './AgentOutboxesCard';
export { AttendanceRulesCard } from './AttendanceRulesCard';
export { DisputesCard } from './DisputesCard';
export { EvidenceCard } from './EvidenceCard';
export { HoursCard } from './HoursCard';
export { LeaveCard } from './LeaveCard';
