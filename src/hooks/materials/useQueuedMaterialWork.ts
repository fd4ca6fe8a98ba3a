import { queuedMaterialWork } from '@/services/materials/queuedWork';
import { listMobileAgentRelease1FieldActions } from '@/services/mobileAgent/bridge';
import { useFieldStoreRead } from '../fieldWork/useFieldStoreRead';
import { useWorkerSession } from '../useWorkerSession';

/** The material work that waits on the phone. */
export const useQueuedMaterialWork = () =>
  useFieldStoreRead(useWorkerSession().key, () => listMobileAgentRelease1FieldActions().then(queuedMaterialWork));
