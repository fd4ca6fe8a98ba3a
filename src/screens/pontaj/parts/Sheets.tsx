/*
 * Mounts the three layers that can cover the attendance screen: the site picker for a check-in
 * without GPS, the receipt after a check-out and the form for disputing a day. All stay mounted,
 * and flags in `screen` open and close them.
 */
import { DayDisputeModal } from '@/components/hours/DayDisputeModal';
import { OverTabs } from '@/components/OverTabs';
import { SitePickerSheet } from '@/components/pontaj/SitePickerSheet';
import { SuccessOverlay } from '@/components/SuccessOverlay';
import { useMobileCopy } from '@/i18n';
import { IN_REVIEW } from '@/services/hours/entryWording';
import { projectIdOf } from '@/services/sites/projectPlace';
import { getPontajManualRescueProjects } from '@/services/timeTracking/manualRescue';
import { noonOfDay } from '@/utils/calendarMonth';
import type { PontajScreenState } from '../state/usePontajScreen';

/** What lies over the attendance screen. */
export function Sheets({ screen }: { screen: PontajScreenState }) {
  const { copy } = useMobileCopy();
  const { actions, tracking, assignmentScope, availableProject, receipt } = screen;
  // The picker's shape asks for a distance, but none is measured here. `NaN` marks it as unknown,
  // where 0 would claim that the worker stands at the centre of the site.
  const sites = getPontajManualRescueProjects(screen.candidates, screen.owner, assignmentScope).map((site) => ({
    ...site,
    manualScopeKind: assignmentScope?.kind,
    contains: false,
    distanceToCentroidMeters: Number.NaN,
  }));
  // The open session comes first, then the available project. With neither, the value is empty and
  // the form gets `undefined` for both project fields.
  const disputed =
    tracking.activeSession ??
    (availableProject && { projectId: projectIdOf(availableProject) ?? undefined, projectName: availableProject.name });
  // `filter(Boolean)` keeps an absent part from leaving a blank line in the receipt. If refreshing
  // the entries fails after a dispute, the error is dropped so that it doesn't surface as an
  // unhandled rejection.
  return (
    <OverTabs>
      <SitePickerSheet
        assignedSelection
        isOpen={screen.isPickerOpen}
        matches={sites}
        onClose={actions.closePicker}
        onPick={actions.handleManualNoGpsPick}
        subtitle={copy('Pontajul fără GPS este salvat pentru verificarea responsabilului.')}
        title="Alege locul de muncă"
      />
      <SuccessOverlay
        onDismiss={actions.dismissReceipt}
        subtitle={[receipt?.line, screen.isInReview && copy(IN_REVIEW)].filter(Boolean).join('\n')}
        type="check-out"
        visible={receipt !== null}
      />
      <DayDisputeModal
        isOpen={screen.isDisputeOpen}
        onClose={actions.closeDispute}
        presentDay={noonOfDay(screen.dayKey)}
        onSuccess={() => void tracking.refreshEntries().catch(() => undefined)}
        projectId={disputed?.projectId}
        projectName={disputed?.projectName}
        visits={screen.visits}
      />
    </OverTabs>
  );
}
