/*
 * Builds a fixed receipt for tests out of the identities of a report.
 */
import type { ReportIdentity } from './report';

/** What the backend answers to a report with these identities. */
export function receiptFor({ operationId, idempotencyKey, localAlertId, occurredAt }: ReportIdentity) {
  // The report's occurredAt comes back as reportedOccurredAt. All but the identities is constant,
  // so equal identities give equal receipts.
  return {
    wireVersion: 'safety_incident_v2',
    receiptVersion: 'safety_report_receipt_v2',
    operationId,
    idempotencyKey,
    localAlertId,
    reportedOccurredAt: occurredAt,
    receiptId: 'receipt',
    canonicalIncidentId: 'incident',
    semanticHash: `sha256:${'a'.repeat(64)}`,
    semanticHashVersion: 'safety_report_semantics_v1',
    acceptedAt: 5,
    sourceRevision: '1',
    rootCorrelationId: 'root',
    episodeId: 'episode',
    activationId: 'activation',
    activationGeneration: 1,
    disposition: 'applied',
    replayed: false,
  };
}
