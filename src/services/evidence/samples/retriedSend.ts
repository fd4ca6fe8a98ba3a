import { crypto } from '#platform/crypto';
import {
  extractSampleRejectVerdict,
  isTerminalSampleReject,
} from '@/services/attendanceCore/payloads/sampleRejectVerdict';
import { isSessionError } from '@/services/foundation/callFailure';
import { EvidencePassStopped } from '@/services/offlineSync/errors';
import { errorText } from '@/utils/errorText';
import { isSensorPrivacyHold } from '../failures';
import type { EvidenceSendPass } from '../sendPass';
import { isSampleValidationIsolationError } from './answers';

const ATTEMPTS = 3;
const FIRST_WAIT_MS = 1000;
const MOST_JITTER_MS = 500;

/** Whether the same batch may fare better a moment later. */
function isWorthRepeating(error: unknown): boolean {
  if (error instanceof EvidencePassStopped || isSensorPrivacyHold(error) || isSessionError(error)) return false;
  return (
    !isTerminalSampleReject(extractSampleRejectVerdict(error)) && !isSampleValidationIsolationError(errorText(error))
  );
}

export async function sendSampleMutationWithRetry(send: () => Promise<void>, pass: EvidenceSendPass): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await send();
    } catch (error) {
      if (attempt === ATTEMPTS - 1 || !isWorthRepeating(error)) throw error;
      await pass.wait(FIRST_WAIT_MS * 2 ** attempt + crypto.random() * MOST_JITTER_MS);
    }
  }
}
