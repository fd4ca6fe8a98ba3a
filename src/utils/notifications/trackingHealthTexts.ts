/*
 * Turns a list of problem codes into one title and one body. The two are chosen apart: the title
 * looks for any code that means a stop, the body for the first problem in the order of the table.
 * With "location_services_disabled" and "permission_drift" the title says that it stopped, while
 * the body speaks of the permissions.
 */
import { copy } from '@/i18n';
import { getInstalledAppName } from './installedAppName';

/**
 * One of these among the codes is enough for the stronger title; other codes, known or not, leave
 * the milder one.
 */
const STOPPED = new Set([
  'location_services_disabled',
  'background_tracking_inactive',
  'provider_inactive',
  'user_stopped_app',
  'permissions_missing',
]);

/** In the order in which the worker should put things right. */
const BODIES = {
  permissions_missing:
    'Ca să te pontăm automat, activează permisiunea de locație „Permite mereu". Așa nu mai trebuie să marchezi manual.',
  permission_drift:
    'Permisiunile de locație nu mai sunt complete (Mereu + Precisă). Verifică-le în setări ca pontajul să meargă singur.',
  location_services_disabled: 'Activează serviciile de locație (GPS) ca să continue Orvanta.',
  background_tracking_inactive: 'Pontajul în fundal este oprit. Deschide aplicația ca să-l reactivezi.',
  provider_inactive: 'Serviciul de locație este inactiv. Deschide aplicația și verifică setările de locație.',
  user_stopped_app: 'Aplicația pare oprită. Redeschide {{app}} ca să reactivezi pontajul.',
  battery_optimization_risk:
    'Telefonul ar putea opri pontajul în fundal. Pune {{app}} pe „Fără restricții" la baterie ca să fii pontat corect.',
  provider_signal_stale:
    'Nu am mai primit semnal de locație recent. Deschide aplicația și verifică serviciile de locație.',
  no_worksites: 'Nu ai locații active pentru Orvanta. Anunță administratorul ca să le adauge.',
} as const;

type Issue = keyof typeof BODIES;

export function buildTrackingHealthTitle(codes: readonly string[]): string {
  return copy(codes.some((code) => STOPPED.has(code)) ? 'Orvanta s-a oprit' : 'Orvanta are nevoie de tine');
}

export function buildTrackingHealthBody(codes: readonly string[]): string {
  // The keys are walked in the order they are written above, so the order of the incoming codes
  // does not matter. An empty list, or one with unknown codes only, finds nothing and gets the
  // general text.
  const issue = (Object.keys(BODIES) as Issue[]).find((code) => codes.includes(code));
  if (!issue) return copy('Verifică setările de locație ca Orvanta să rămână activ.');
  return copy(BODIES[issue], { app: getInstalledAppName() });
}
