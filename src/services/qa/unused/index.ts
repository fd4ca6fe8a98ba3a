export { privacyAuditService } from './privacyAuditService';
export { testingService } from './testingService';
