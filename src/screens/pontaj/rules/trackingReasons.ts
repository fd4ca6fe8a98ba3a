/*
 * Ranks the codes that explain why automatic attendance is off and puts them into words for the
 * worker. The codes are first cleaned by `normalizeTrackingReasonCodes`, then one is picked by its
 * place in `REASONS`, and its text is looked up in the same map. Adding a code therefore means
 * choosing its position as well as its words. The last function stands apart and asks the sync
 * service about unfinished work.
 */
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { RESTORE_HOLD_MESSAGE } from '@/services/timeTracking/manualRescue';
import { trimmedOrNull } from '@/utils/plainData';

const APP_WAS_CLOSED = 'Aplicația era închisă. Deschide-o ca să continue Orvanta.';
const STILL_LOADING = 'Se încarcă setările. Așteaptă puțin sau pontează manual.';
const NEEDS_UPDATE = 'Versiunea aplicației nu acceptă Orvanta. Actualizeaz-o din magazin.';

/** Why automatic attendance does not run, the most important first: curing a later one helps nothing before it. */
const REASONS = new Map<string, string | null>([
  ['restore_hold', RESTORE_HOLD_MESSAGE],
  ['consent_missing', 'Ca să folosim Orvanta, trebuie să-l accepți. Până atunci, pontează manual.'],
  ['permission_foreground_missing', 'Lipsește accesul la locație. Activează-l din setări pentru Orvanta.'],
  ['permission_background_missing', 'Lipsește accesul la locație „tot timpul". Activează-l din setări pentru Orvanta.'],
  ['permission_precise_missing', 'Activează locația precisă din setări pentru Orvanta.'],
  ['permission_drift', 'Permisiunile de locație s-au schimbat. Reconfirmă-le ca să meargă Orvanta.'],
  ['location_services_disabled', 'Locația telefonului e oprită. Pornește-o din setări ca să te pontăm automat.'],
  ['play_services_unavailable', 'Telefonul nu are serviciile Google necesare pentru Orvanta. Pontează manual.'],
  ['user_stopped_app', APP_WAS_CLOSED],
  ['user_stopped_app_suspected', APP_WAS_CLOSED],
  ['background_restricted', 'Telefonul blochează aplicația în fundal. Scoate restricțiile de baterie din setări.'],
  ['no_worksites', 'Nu ai locații de lucru configurate. Cere-i administratorului să le adauge.'],
  ['provider_inactive', 'Orvanta nu e activ acum. Redeschide aplicația sau pontează manual.'],
  ['geofence_task_inactive', 'Orvanta nu rulează în fundal acum. Redeschide aplicația.'],
  ['provider_signal_stale', 'Nu mai primim semnal de locație. Redeschide aplicația ca să continue Orvanta.'],
  ['battery_optimization_risk', 'Bateria poate opri Orvanta în fundal. Scoate restricțiile de baterie din setări.'],
  ['assignment_scope_loading_with_local_scope', null],
  ['tracking_disabled', 'Orvanta e oprit. Îl poți porni din setări — sau pontează manual.'],
  ['attendance_core_unavailable', 'Orvanta nu e activ acum. Poți ponta manual oricând.'],
  ['missing_always_location', 'Pe iPhone, activează accesul la locație „tot timpul" pentru Orvanta.'],
  ['reduced_accuracy', 'Pe iPhone, activează locația precisă pentru Orvanta.'],
  ['background_app_refresh_disabled', 'Pe iPhone, activează „Reîmprospătare în fundal" din setări pentru Orvanta.'],
  [
    'storage_locked_until_first_unlock',
    'După ce repornești telefonul, Orvanta revine după ce îl deblochezi prima dată.',
  ],
  ['worker_not_allowlisted', 'Orvanta nu e disponibil pentru echipa ta încă. Pontează manual.'],
  ['minimum_build_not_met', NEEDS_UPDATE],
  ['native_schema_mismatch', NEEDS_UPDATE],
  ['update_channel_mismatch', NEEDS_UPDATE],
  ['unsupported_ios_version', 'Orvanta pe iPhone are nevoie de iOS 17 sau mai nou. Până atunci, pontează manual.'],
  ['mobile_config_missing', STILL_LOADING],
  ['manual_only', 'Pe telefonul tău folosim pontajul manual.'],
  ['worker_scope_missing', STILL_LOADING],
  ['trusted_time_unavailable', 'Telefonul nu știe încă ora exactă. Pornește internetul sau pontează manual.'],
]);

/** No fault, and so without a rank. */
const PAUSED =
  'Localizarea automată este în pauză. Poți verifica istoricul sau folosi pontajul manual permis de firmă.';

/**
 * Drops whatever `trimmedOrNull` rejects and removes duplicates. The first occurrence keeps its
 * place, which matters because the pick below may fall back to the first code.
 */
export function normalizeTrackingReasonCodes(codes: readonly unknown[]): string[] {
  return [...new Set(codes.flatMap((code) => trimmedOrNull(code) ?? []))];
}

/**
 * A `Map` iterates in the order of insertion, so the search runs down the ranking and not down the
 * input: 'battery_optimization_risk' before 'consent_missing' still gives 'consent_missing'. Codes
 * outside the map win only if none inside it is present; then the first is returned, and an empty
 * list gives null.
 */
export function pickPrimaryTrackingReasonCode(codes: readonly string[]): string | null {
  return [...REASONS.keys()].find((code) => codes.includes(code)) ?? codes[0] ?? null;
}

/**
 * Null comes back for an unknown code and also for one listed with a null text, such as
 * 'assignment_scope_loading_with_local_scope'. The caller has to bring its own fallback, as
 * `findObstacle` does with the core's message.
 */
export function getWorkerFacingTrackingReasonMessage(value: unknown): string | null {
  const code = trimmedOrNull(value) ?? '';
  return code === 'privacy_sensing_paused' ? PAUSED : (REASONS.get(code) ?? null);
}

/** While attendance waits to be sent or reviewed, or nobody can tell, a reset could lose it. */
export function hasPontajResetReviewBacklog(): boolean {
  try {
    const status = offlineSyncService.getStatus();
    const { attendanceReviewCount, criticalPendingCount, offlineV2NeedsReviewCount, offlineV2DeadLetterCount } = status;
    const counts = [attendanceReviewCount, criticalPendingCount, offlineV2NeedsReviewCount, offlineV2DeadLetterCount];
    // One count above 0 is enough. A missing count becomes `NaN`, which is not above 0, so it
    // doesn't report a backlog by itself.
    return counts.some((count) => Number(count) > 0);
  } catch {
    // Reached when the status can't be read at all, which is a different case from a single
    // missing count.
    return true;
  }
}
