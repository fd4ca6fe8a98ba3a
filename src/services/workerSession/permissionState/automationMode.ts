import { attendanceCore } from '#platform/attendanceCore';
import { attempt } from '@/utils/attempt';

let answer: boolean | undefined;

/** A build that is driven by a machine answers the first questions itself. */
export function isEndToEndAutomationEnabled(): boolean {
  answer ??= attempt(() => attendanceCore.module()?.endToEndAutomationEnabled) === true;
  return answer;
}
