/*
 * Picks the one line shown over the map from the attendance state, the GPS state and the sites
 * nearby. `resolveMapStatus` goes through the cases in order of precedence and returns at the
 * first that applies, handing the pending and active states to small builders. Both countdowns go
 * through one function that turns milliseconds into whole seconds. Nothing is remembered between
 * calls, so a countdown moves only when the caller passes a newer clock.
 */
import { copy } from '@/i18n/copy';
import type { AttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { finiteOrNull } from '@/utils/plainData';
import type { PontajGpsPresentation } from './gpsPresentation';

/** The line over the map, in the worker's language. */
export interface SiteMapStatus {
  kind: 'outside' | 'arriving' | 'verifying' | 'inside' | 'leaving';
  title: string;
  sublabel: string | null;
}

export interface MapStatusFacts
  extends Pick<AttendanceDisplayTruth, 'pendingCheckIn' | 'pendingCheckOut' | 'isCheckedIn' | 'isForgotten'> {
  projectName: string | undefined;
  isRecovering: boolean;
  gps: PontajGpsPresentation;
  isSourceTrusted: boolean;
  /** Else the worker has to press a button, and must not wait. */
  startsAlone: boolean;
  /** The native core sees a site in range, and has not begun to count yet. */
  inRange: { name: string | null } | null;
  zone: { name?: string } | null;
  nearestName: string | null;
}

const verifying = (title: string, sublabel: string | null): SiteMapStatus => ({ kind: 'verifying', title, sublabel });

/**
 * Prefers the remaining time, else takes the total less the elapsed time, and gives 0 when either
 * of those is unknown. It rounds up and never goes below zero: a total of 30,000 ms with 12,500 ms
 * elapsed leaves 17,500 ms, shown as 18.
 */
export function resolveCountdownSeconds(time: {
  remainingMs?: number | null;
  elapsedMs?: number | null;
  totalMs?: number | null;
}): number {
  const [elapsedMs, totalMs] = [finiteOrNull(time.elapsedMs), finiteOrNull(time.totalMs)];
  const remainingMs =
    finiteOrNull(time.remainingMs) ?? (elapsedMs === null || totalMs === null ? 0 : totalMs - elapsedMs);
  return Math.max(0, Math.ceil(remainingMs / 1000));
}

/**
 * A ready GPS gives no notice, which lets the caller go on to the sites. Kinds without advice of
 * their own share the text about waiting for a recent position.
 */
export function pontajGpsMapNotice({ kind, label }: PontajGpsPresentation): SiteMapStatus | null {
  const advice: Partial<Record<typeof kind, string>> = {
    paused: 'Pontajul salvat și istoricul rămân disponibile',
    disabled: 'Pornește locația din setări',
    permission: 'Verifică permisiunile de locație',
  };
  return kind === 'ready' ? null : verifying(copy(label), copy(advice[kind] ?? 'Așteptăm o poziție recentă'));
}

export function buildActiveSessionStatus({
  projectName,
  isForgotten = false,
}: {
  projectName?: string;
  isForgotten?: boolean;
}): SiteMapStatus {
  // A name that is missing, empty or only blanks falls back to the general word.
  const site = projectName?.trim() || copy('lucru');
  const sublabel = copy(isForgotten ? 'Plecare neclarificată' : 'Cronometrul merge');
  return { kind: 'inside', title: copy('Ești pontat la {{site}}', { site }), sublabel };
}

function buildPendingCheckoutStatus(
  { remainingMs, pendingSince, requiredOutsideDurationMs }: NonNullable<MapStatusFacts['pendingCheckOut']>,
  { now, sinceReadMs }: StatusClock,
): SiteMapStatus {
  // An unknown remaining time becomes NaN, so that the countdown falls back to elapsed and total;
  // a 0 would be shown as time already up. With 30,000 ms remaining, read 1,500 ms ago, 28,500 ms
  // are left and 29 is shown. The elapsed time is held at zero or more, so a start later than
  // `now` cannot stretch the wait beyond its total.
  const seconds = resolveCountdownSeconds({
    // The core is read every five seconds, and the worker sees each one pass.
    remainingMs: (remainingMs ?? Number.NaN) - sinceReadMs,
    elapsedMs: Math.max(0, now - (pendingSince ?? now)),
    totalMs: requiredOutsideDurationMs,
  });
  const sublabel = copy('Se închide în {{seconds}}s dacă rămâi afară', { seconds });
  return { kind: 'leaving', title: copy('Confirmăm ieșirea'), sublabel };
}

function buildPendingCheckInStatus(
  { siteName, evidenceConclusive, pendingSince, requiredDwellMs }: NonNullable<MapStatusFacts['pendingCheckIn']>,
  { now }: StatusClock,
): SiteMapStatus {
  const title = copy('Ai ajuns la {{site}}', { site: siteName || copy('locul de muncă') });
  // Only an explicit false holds back the countdown; evidence that is not known yet lets it run.
  if (evidenceConclusive === false) return verifying(title, copy('Verificăm semnalul — gata imediat'));
  const seconds = resolveCountdownSeconds({ elapsedMs: now - (pendingSince ?? now), totalMs: requiredDwellMs });
  return { kind: 'arriving', title, sublabel: copy('Te pontăm în {{seconds}}s — rămâi în zonă', { seconds }) };
}

interface StatusClock {
  /** By the native core's clock. */
  now: number;
  /** Since the pending check-out was read. */
  sinceReadMs: number;
}

/** The first that applies is what the worker needs to know most. */
export function resolveMapStatus(facts: MapStatusFacts, time: StatusClock): SiteMapStatus {
  const { pendingCheckIn, pendingCheckOut, inRange, zone, nearestName, startsAlone } = facts;
  // Comes before the check for an open shift, because a worker who is leaving may still be checked
  // in, and the line about the running session would hide the countdown.
  if (pendingCheckOut) return buildPendingCheckoutStatus(pendingCheckOut, time);
  if (facts.isCheckedIn) return buildActiveSessionStatus(facts);
  if (pendingCheckIn) return buildPendingCheckInStatus(pendingCheckIn, time);
  if (facts.isRecovering) return verifying(copy('O clipă…'), copy('Verificăm pontajul salvat pe telefon'));
  // Placed after the pending and open shifts, so a lost signal does not cover them. From here on
  // the GPS is ready.
  const gpsNotice = pontajGpsMapNotice(facts.gps);
  if (gpsNotice) return gpsNotice;
  if (startsAlone && !facts.isSourceTrusted)
    return verifying(copy('O clipă…'), copy('Identificăm locul de muncă pentru pontaj'));
  // A site seen by the native core goes before the zone. Under both, the second line stays empty
  // when the worker has to start by hand, so that it does not tell him to wait.
  if (inRange) {
    const title = inRange.name ? copy('Ești la {{site}}', { site: inRange.name }) : copy('Ești în zona de lucru');
    return verifying(title, startsAlone ? copy('Verificăm semnalul pentru pontaj') : null);
  }
  if (zone) {
    const title = copy('Ești la {{site}}', { site: zone.name || copy('lucru') });
    return verifying(title, startsAlone ? copy('Pontajul pornește singur') : null);
  }
  const sublabel = nearestName ? copy('Cel mai aproape: {{site}}', { site: nearestName }) : null;
  const title = copy(startsAlone ? 'Te pontăm când ajungi la lucru' : 'Nu ești în zona de lucru');
  return { kind: 'outside', title, sublabel };
}
