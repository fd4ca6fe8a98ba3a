import { finiteOrNull } from '@/utils/plainData';
import { CAPTURE_OFFSET_PAYLOAD_KEY, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

/**
 * Both ends of a visit are in one time: that of its check-in, whose payload this takes. One that the server reported has
 * no check-in here, and is in the phone's of now, which it follows (`store/adoption.ts`).
 */
export function clockOffsetOfVisit(checkInPayloadJson: string | null | undefined): number | null {
  if (!checkInPayloadJson) return serverTimeOffsetService.currentOffsetMs();
  return finiteOrNull(JSON.parse(checkInPayloadJson)[CAPTURE_OFFSET_PAYLOAD_KEY]);
}
