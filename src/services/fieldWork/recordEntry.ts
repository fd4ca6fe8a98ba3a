import type { FieldSubject } from '@/database/mobileAgentV1';
import { handedIn, type Meant } from '@/services/foundation/drafts/meant';
import { recordMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';

type Recorded = Parameters<typeof recordMobileAgentRelease1FieldAction>[0];

/** What was entered in a form is about the moment, the site and the refused entry of that. All else is of now. */
export function recordEntry(entry: Recorded & { subject: FieldSubject }, meant: Meant | undefined) {
  if (!meant) return recordMobileAgentRelease1FieldAction(entry);
  const { at: occurredAt, projectId, corrects } = handedIn(meant);
  const subject = { ...entry.subject, projectId: projectId ?? entry.subject.projectId };
  return recordMobileAgentRelease1FieldAction({ ...entry, subject, occurredAt, corrects });
}
