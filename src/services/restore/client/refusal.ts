import { createStore } from 'zustand/vanilla';
import { openOfflineV2Database } from '@/database/findLedger';
import { isWaitingForCopy } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { captureCompleteSession } from '@/store/signedIn';
import { attendanceRestoreService } from '.';

/** How often this process has learnt that the office refuses a copy: from then on the phone may take over a visit. */
export const refusedCopies = createStore(() => ({ count: 0 }));

/** The office decides while nobody looks at the request, and a phone that waits for its copy can end no visit. */
export async function askForRefusedCopy(): Promise<void> {
  const session = captureCompleteSession();
  const ledger = session && (await openOfflineV2Database());
  if (!ledger || !(await isWaitingForCopy(ledger, session))) return;
  const { receipt } = await attendanceRestoreService.read();
  if (receipt?.status === 'rejected') refusedCopies.setState(({ count }) => ({ count: count + 1 }));
}
