export { canonicalPayloadJson as canonicalSafetyIncidentPayloadJson } from '../canonicalJson';
export {
  SAFETY_INCIDENT_WIRE_VERSION,
  SAFETY_REPORT_RECEIPT_VERSION,
  type SafetyIncidentFacts,
  type SafetyReportInput,
} from './report';
export { SafetyIncidentOutboxRepository } from './repository';
export type { SafetyIncidentOutboxRow } from './rows';
