/*
 * Answers null for each session and set of options and changes nothing, even when a projection
 * session to clear is passed.
 */
import type { NativeProviderState } from '#platform/attendanceCore';
import type { TimeTrackingService } from './index';
import type { ActiveSession } from './types';

export async function syncCanonicalSessionMirrors(
  _service: TimeTrackingService,
  _session: ActiveSession | null,
  _options: { clearNativeProjectionReason?: string; clearNativeProjectionSession?: ActiveSession | null } = {},
): Promise<NativeProviderState | null> {
  return null;
}
