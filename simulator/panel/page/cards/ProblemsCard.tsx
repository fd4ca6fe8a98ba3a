/*
 * Lists the problems reported across the whole firm and lets the panel assign or close them. The
 * details are joined from the facts that apply, followed by the photos. Each press passes its
 * backend call to act.
 */
import { backend } from '../links';
import { Card, Lines, Photos } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The worker chosen in the panel does not filter the list and serves only as the person a problem
 * is assigned to.
 */
export function ProblemsCard({ workerId, act }: CardProps) {
  // With no reading yet the list is empty, so the text for no problems shows until the first
  // answer.
  const issues = useReading(() => backend.listIssues()).value ?? [];
  // A closed problem is marked as good and loses both buttons, while any other status keeps them,
  // even when the problem already has an owner.
  return (
    <Card title="Problems" aside="Of the whole firm">
      <Lines
        title="Reported from the sites"
        none="Nobody has reported a problem."
        lines={issues.map(({ _id: issueId, status, ...issue }) => ({
          key: issueId,
          title: `${issue.reportNumber} ${issue.title}`,
          detail: (
            <>
              {[
                `“${issue.description}”, ${issue.reporterName}`,
                `${issue.category}, ${issue.severity}`,
                issue.blocksWork && 'stops the work',
                issue.ownerName && `with ${issue.ownerName}`,
                issue.resolutionNotes && `done: “${issue.resolutionNotes}”`,
              ]
                .filter(Boolean)
                .join(' · ')}
              <Photos addresses={issue.photoUrls} />
            </>
          ),
          state: status,
          isGood: status === 'closed',
          buttons: status !== 'closed' && (
            <>
              <button type="button" onClick={() => act(() => backend.assignIssue({ issueId, workerId }))}>
                Assign to this worker
              </button>
              <button type="button" onClick={() => act(() => backend.closeIssue({ issueId }))}>
                Close
              </button>
            </>
          ),
        }))}
      />
    </Card>
  );
}
