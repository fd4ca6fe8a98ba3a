/*
 * Reads, words and stores what the server demands of the installed version. Raw values from an
 * answer or from storage pass through the same reader, and the result goes to the store's fields
 * and to one key in storage. A gate that demands nothing is stored as no record at all.
 */
import { keyValue } from '#platform/keyValue';
import { copy, getMobileLocale } from '@/i18n/copy';
import { attempt } from '@/utils/attempt';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import type { AuthFields } from './types';

/** What the server demands of the installed version. */
export interface SessionVersionGateState {
  upgradeRequired: boolean;
  minimumVersion: string | null;
  message: string | null;
}

export const SESSION_VERSION_GATE_KEY = '@auth_session_version_gate_v1';

export const EMPTY_SESSION_VERSION_GATE_STATE: SessionVersionGateState = {
  upgradeRequired: false,
  minimumVersion: null,
  message: null,
};

export const LEGACY_LANE_MESSAGE =
  'Această versiune APK folosește vechiul motor de pontaj. Instalează ultima versiune pentru pontaj nativ.';

export const LEGACY_LANE_VERSION_GATE_STATE: SessionVersionGateState = {
  upgradeRequired: true,
  minimumVersion: null,
  message: LEGACY_LANE_MESSAGE,
};

/**
 * Only the boolean true closes the gate; 'true' or 1 leaves it open. Blank texts become null, and
 * anything but a record gives the empty gate.
 */
export function readSessionVersionGateState(value: unknown): SessionVersionGateState {
  if (!isRecord(value)) return EMPTY_SESSION_VERSION_GATE_STATE;
  return {
    upgradeRequired: value.upgradeRequired === true,
    minimumVersion: trimmedOrNull(value.minimumVersion),
    message: trimmedOrNull(value.message),
  };
}

export function getSessionVersionGateMessage(gate?: Partial<SessionVersionGateState> | null): string {
  const message = trimmedOrNull(gate?.message);
  if (message) {
    const shown = copy(message);
    // In Romanian the server's message is shown as it is. In another language it is shown only if
    // `copy` changed it, that is, had a translation; otherwise the general text follows, with the
    // version if one is known.
    if (getMobileLocale() === 'ro-RO' || shown !== message) return shown;
  }
  const version = trimmedOrNull(gate?.minimumVersion);
  return version
    ? copy('Actualizează aplicația la versiunea minimă {{version}} pentru a continua pontajul și sincronizarea.', {
        version,
      })
    : copy('Actualizează aplicația la ultima versiune pentru a continua pontajul și sincronizarea.');
}

/** The gate as the fields of the store's state. */
export function gateFields(
  gate: SessionVersionGateState,
): Pick<AuthFields, 'upgradeRequired' | 'minimumVersion' | 'upgradeMessage'> {
  return {
    upgradeRequired: gate.upgradeRequired,
    minimumVersion: gate.minimumVersion,
    upgradeMessage: gate.message,
  };
}

/** Kept so that the gate still holds after a start without network. */
export async function persistSessionVersionGate(gate: SessionVersionGateState): Promise<void> {
  // One field is enough to keep a record. An answer without demands removes the older one, or a
  // lifted gate would return at the next start.
  if (gate.upgradeRequired || gate.minimumVersion || gate.message) {
    await keyValue.setItem(SESSION_VERSION_GATE_KEY, JSON.stringify(gate));
  } else {
    await keyValue.removeItem(SESSION_VERSION_GATE_KEY);
  }
}

export async function getStoredSessionVersionGate(): Promise<SessionVersionGateState> {
  const text = await keyValue.getItem(SESSION_VERSION_GATE_KEY);
  if (!text) return EMPTY_SESSION_VERSION_GATE_STATE;
  const stored: unknown = attempt(() => JSON.parse(text));
  // JSON has no undefined, so this value means unreadable text, which is deleted. Readable JSON of
  // another shape stays stored and reads as the empty gate.
  if (stored === undefined) await keyValue.removeItem(SESSION_VERSION_GATE_KEY);
  return readSessionVersionGateState(stored);
}
