import { device } from '#platform/device';
import { findConfiguredExtra, isReleaseBuild } from '@/config/buildSettings';
import { copy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { isAutomationHarnessEnabled } from '@/services/qa/automation/harness';
import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { isInternalRole } from '@/utils/internalRoles';
import { trimmedOrNull } from '@/utils/plainData';
import { parseAttendanceScenario, readReleaseFlag, type ScenarioId } from './request';

function isInternalSession(): boolean {
  const { isAuthenticated, user } = useAuthStore.getState();
  return isAuthenticated && isInternalRole(user?.role);
}

/**
 * Whether a QA link may do anything at all. Anybody can send such a link to any worker, so on a phone in use it takes a
 * manager. Answers at once and never fails.
 */
export function isQaRootDiagnosticsEnabled(url: string): boolean {
  const isAllowed = () => !isReleaseBuild() || (readReleaseFlag(url).isAnyOn && isInternalSession());
  return attempt(isAllowed) ?? false;
}

/** They write visits, or what is taken for one: in a release that is somebody's pay. */
const WRITES_ATTENDANCE: Readonly<Record<ScenarioId, boolean>> = {
  attendance_manual_checkin: true,
  attendance_manual_checkout: true,
  attendance_conflict: true,
  attendance_server_bootstrap: true,
  attendance_foreign_projection: true,
  repair_authority_convergence: true,
  attendance_overflow_ranking: false,
  attendance_support_surface: false,
  attendance_migration_guard: false,
  attendance_forensic_export: false,
};

/** The environment by the name that the configuration gives it; it opens no release build. */
export function getAppEnv(): string {
  return (trimmedOrNull(findConfiguredExtra('appEnv')) ?? device.environmentName()).toLowerCase();
}

const isProduction = () => isReleaseBuild() || getAppEnv() === 'production';

/** The service's own check, so that no road to it leads around the gate. */
export function isQaScenarioEnabled(url: string): boolean {
  if (!isQaRootDiagnosticsEnabled(url)) return false;
  if (!isProduction()) return true;
  const request = parseAttendanceScenario(url);
  if (request && WRITES_ATTENDANCE[request.scenarioId] && !isAutomationHarnessEnabled()) return false;
  // No link agrees to anything in a person's place.
  if (request?.surface === 'consent_granted') return false;
  return getAppEnv() !== 'production' || (readReleaseFlag(url).isFirstOn && isInternalSession());
}

/** The flag in a link is no secret, so a person decides, except in builds that are made for being driven by links. */
export const asksBeforeQaRun = (): boolean => isProduction() && !isAutomationHarnessEnabled();

const nameOf = (scenarioId: ScenarioId): string =>
  ({
    attendance_manual_checkin: copy('Check-in manual'),
    attendance_manual_checkout: copy('Check-out manual'),
    attendance_conflict: copy('Conflict cu serverul'),
    attendance_server_bootstrap: copy('Pontaj preluat de la server'),
    attendance_foreign_projection: copy('Pontajul altui muncitor'),
    repair_authority_convergence: copy('Repararea pontajului'),
    attendance_overflow_ranking: copy('Prea multe șantiere'),
    attendance_support_surface: copy('Stare pentru suport'),
    attendance_migration_guard: copy('Protecția la migrare'),
    attendance_forensic_export: copy('Export de date tehnice'),
  })[scenarioId];

/** Asks the person at the phone. The phone's Back button is a no, and so is a change of whoever is signed in. */
export async function isQaRunAgreedTo(url: string): Promise<boolean> {
  const request = parseAttendanceScenario(url);
  if (!request) return false;
  const { scenarioId, surface } = request;
  const askedId = useAuthStore.getState().user?.id;
  const button = await alertService.show({
    title: copy('Rulezi testul „{{name}}”?', { name: nameOf(scenarioId) }),
    message: [
      [scenarioId, surface].filter(Boolean).join(' · '),
      copy(
        'Un link cere acest test. Îți poate schimba pontajul, acordul sau șantierele de pe telefon. Continuă doar dacă știi ce test este și de ce îl rulezi.',
      ),
    ].join('\n\n'),
    buttons: [copy('Nu rula'), copy('Rulează')],
  });
  return button === 1 && useAuthStore.getState().user?.id === askedId && isQaScenarioEnabled(url);
}
