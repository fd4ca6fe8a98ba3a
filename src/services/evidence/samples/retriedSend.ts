import { crypto } from '#platform/crypto';
import {
  extractSampleRejectVerdict,
  isRotationRaceCandidate,
  isTerminalSampleReject,
} from '@/services/attendanceCore/payloads/sampleRejectVerdict';
import { EvidencePassStopped, isSessionError } from '@/services/offlineSync/errors';
import { errorText } from '@/utils/errorText';
import { isSensorPrivacyHold } from '../failures';
import { type EvidenceSendPass, refreshSampleSessionTokenIfRotated } from '../sendPass';
import { isSampleValidationIsolationError } from './answers';

const ATTEMPTS = 3;
const FIRST_WAIT_MS = 1000;
const MOST_JITTER_MS = 500;

function remedyFor(error: unknown): 'none' | 'refresh' | 'retry' {
  if (error instanceof EvidencePassStopped || isSensorPrivacyHold(error)) return 'none';
  const verdict = extractSampleRejectVerdict(error);
  if (isTerminalSampleReject(verdict)) return isRotationRaceCandidate(verdict) ? 'refresh' : 'none';
  if (isSampleValidationIsolationError(errorText(error))) return 'none';
  return isSessionError(error) ? 'refresh' : 'retry';
}

export async function sendSampleMutationWithRetry(send: () => Promise<void>, pass: EvidenceSendPass): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await send();
    } catch (error) {
      const remedy = remedyFor(error);
      if (remedy === 'refresh') await pass.request(() => refreshSampleSessionTokenIfRotated(pass.auth.token() ?? ''));
      if (remedy !== 'retry' || attempt === ATTEMPTS - 1) throw error;
      await pass.wait(FIRST_WAIT_MS * 2 ** attempt + crypto.random() * MOST_JITTER_MS);
    }
  }
}
