import { device } from '#platform/device';
import { attempt } from '@/utils/attempt';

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

export const isReleaseBuild = () => device.environmentName() === 'production';

/** An extra by its own key, from the first form of the configuration that carries it. */
export function findConfiguredExtra(key: string): unknown {
  const forms = attempt(() => device.configurationExtras()) ?? [];
  return forms.find((extras) => extras[key] !== undefined && extras[key] !== null)?.[key];
}

/** The whole number at the start of a text, or a number without its fraction; null for anything else. */
export function toInteger(value: unknown): number | null {
  const number = typeof value === 'string' ? Number.parseInt(value, 10) : value;
  return typeof number === 'number' && Number.isFinite(number) ? Math.trunc(number) : null;
}
