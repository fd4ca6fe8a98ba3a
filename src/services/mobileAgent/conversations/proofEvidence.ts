import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';

export const EVIDENCE_WITHIN_MS = 120_000;

/** A position from another moment says nothing of where the photo was taken. */
export function evidenceForPhoto(evidence: FieldEvidenceEnvelope, capturedAt: number): FieldEvidenceEnvelope {
  if (Math.abs(evidence.capturedAt - capturedAt) <= EVIDENCE_WITHIN_MS) return evidence;
  const { mockState } = evidence;
  return { capturedAt, locationState: mockState === 'mocked' ? 'mocked' : 'stale', mockState };
}
