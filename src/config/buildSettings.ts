import { device } from '#platform/device';
import { attempt } from '../utils/attempt';

const PUBLIC_PREFIX = 'EXPO_PUBLIC_';

let embeddedExtras: Record<string, unknown> | null = null;

/** AUTO_CHECKIN_DWELL_MS stands under autoCheckinDwellMs. */
function extraKey(name: string): string {
  const [first = '', ...others] = name.toLowerCase().split('_').filter(Boolean);
  return first + others.map((word) => word[0]!.toUpperCase() + word.slice(1)).join('');
}

export function readBuildExtra(name: string): unknown {
  embeddedExtras ??= attempt(() => device.configurationExtras()[0]) ?? {};
  return embeddedExtras[extraKey(name)];
}

export function readEnvironmentSetting(name: string): string | undefined {
  return attempt(() => device.environment()[PUBLIC_PREFIX + name]?.trim()) || undefined;
}

/** An empty build extra counts as unset, and keeps the environment from being asked. */
export function resolvePublicEnvValue(name: string): string | undefined {
  const extra = readBuildExtra(name);
  if (extra === null || extra === undefined) return readEnvironmentSetting(name);
  return String(extra).trim() || undefined;
}
