import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

/** Conversations are in order of time: by a clock that is ahead, the office's answer would stand above the question. */
export const messageTime = () => Math.round(serverTimeOffsetService.correctedNow());
