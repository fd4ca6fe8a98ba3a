import { useEffect, useState } from 'react';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import {
  type CriticalAttendanceEvidenceResult,
  resolveCriticalAttendanceEvidence,
} from '@/services/evidence/criticalAttendanceEvidence';

const NONE: CriticalAttendanceEvidenceResult = {
  criticalAttendanceEvidence: false,
  criticalAttendanceScopeMismatch: false,
  activeSession: false,
  nativeMaterializationState: 'unknown',
};

/** Whether attendance on this phone still waits for its worker, who must reach it whatever the phone allows. */
export function useUnfinishedAttendance() {
  const { companyId, workerId } = useSessionOwner();
  const [unfinished, setUnfinished] = useState(NONE);

  useEffect(() => {
    let isWanted = true;
    resolveCriticalAttendanceEvidence(workerId, companyId)
      .catch(() => NONE)
      .then((found) => {
        if (isWanted) setUnfinished(found);
      });
    return () => {
      isWanted = false;
    };
  }, [workerId, companyId]);

  return {
    ...unfinished,
    /** Read anew; what was last known when that fails. */
    readNow: (): Promise<CriticalAttendanceEvidenceResult> =>
      resolveCriticalAttendanceEvidence(workerId, companyId).catch(() => unfinished),
  };
}
