/*
 * Passes an automatic check-in or check-out to the native attendance authority and reduces its
 * reply to a boolean, which can then be spread over the flags of a callback answer.
 */
import { submitNativeAuthorityCheckIn, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { readSignedInWorker } from '@/store/signedIn';

export interface NamedSite {
  id: string;
  name: string;
}

/** Whether the native core took it. */
export async function handToNativeAuthority(
  action: 'in' | 'out',
  workerId: string | null,
  site: NamedSite,
): Promise<boolean> {
  const submit = action === 'in' ? submitNativeAuthorityCheckIn : submitNativeAuthorityCheckOut;
  // A rejected submission is not caught here and reaches the caller. The company is undefined when
  // nobody is signed in.
  const { accepted } = await submit({
    workerId,
    companyId: readSignedInWorker()?.companyId,
    projectId: site.id,
    projectName: site.name,
    reasonCode: `master_tracking_auto_check${action}`,
    reasonMessage: `MasterTracking auto check-${action} delegated to native attendance authority`,
  });
  // Anything but a literal true, including a missing flag, counts as refused.
  return accepted === true;
}

export const toCallbackAnswer = (isDone: boolean) => ({ success: isDone, accepted: isDone, persisted: isDone });
