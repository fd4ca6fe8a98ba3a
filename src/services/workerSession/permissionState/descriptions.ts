/*
 * Builds the table of titles, explanations and importance shown for each permission. The wording
 * is kept by key in one record, while the importance is worked out from the shared list of
 * critical permissions, so the two cannot drift apart. The table is built once, when the module
 * loads.
 */
import { CRITICAL_PERMISSIONS, type PermissionKey } from './types';

interface PermissionDescription {
  title: string;
  /** What the worker gains by it. */
  description: string;
  /**
   * Is "critical" exactly when the flag below is true, since both come from the same test.
   */
  tier: 'critical' | 'important' | 'optional';
  critical: boolean;
}

/**
 * The record type demands a text for every permission key, so a new key does not compile until it
 * has one here. The order inside each pair matters: title first, then description.
 */
const TEXTS: Readonly<Record<PermissionKey, readonly [title: string, description: string]>> = {
  location: ['Locație', 'Ca să-ți confirmăm prezența și să prindem greșeli de pontaj — să-ți plătim corect orele'],
  locationBackground: [
    'Locație în fundal',
    'Te pontăm singuri când ajungi și când pleci — ca să nu uiți și să nu pierzi ore',
  ],
  locationPrecise: [
    'Locație precisă',
    'Ca să recunoaștem corect locul tău de muncă și să nu te pontăm greșit la locația vecină',
  ],
  locationServices: [
    'Localizarea telefonului',
    'Pornește serviciile de localizare pentru verificarea locului de muncă în aplicație.',
  ],
  activityRecognition: [
    'Recunoaștere activitate',
    'Ca să recunoaștem dacă telefonul e la tine sau uitat undeva — așa pontajul tău rămâne corect, iar dacă l-ai uitat, închidem tura cum trebuie',
  ],
  exactAlarms: [
    'Alarme exacte',
    'Ca tura să ți se închidă la fix ora corectă, chiar dacă telefonul doarme în buzunar — să nu pierzi minute muncite',
  ],
  batteryOptimization: [
    'Funcționare fără restricții de baterie',
    'Ca telefonul să nu adoarmă pontajul cât e în buzunar — consumul rămâne mic, pontajul rămâne corect',
  ],
  unusedAppPause: [
    'Fără suspendare automată',
    'Păstrează permisiunile și după o perioadă lungă în care nu deschizi aplicația.',
  ],
  camera: ['Cameră', 'Ca să poți atașa poze ca dovadă de la locul de muncă, dacă vrei (opțional)'],
  notifications: ['Notificări', 'Ca să nu uiți să închizi tura și să primești la timp mesaje despre pontaj'],
};

/**
 * Widened to all keys, so that includes accepts a key that is not critical.
 */
const critical: readonly PermissionKey[] = CRITICAL_PERMISSIONS;

function describe(key: PermissionKey): PermissionDescription {
  const [title, description] = TEXTS[key];
  const isCritical = critical.includes(key);
  // The critical list is asked first and wins: activityRecognition is "important" only as long as
  // it is not in that list, and any other key outside it becomes "optional".
  const tier = isCritical ? 'critical' : key === 'activityRecognition' ? 'important' : 'optional';
  return { title, description, tier, critical: isCritical };
}

/** Always in Romanian, as the phone's own questions beside which they stand. */
export const PERMISSION_DESCRIPTIONS = Object.fromEntries(
  (Object.keys(TEXTS) as PermissionKey[]).map((key) => [key, describe(key)]),
) as Readonly<Record<PermissionKey, PermissionDescription>>;
