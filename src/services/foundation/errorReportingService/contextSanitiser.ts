import { isSecretField, redactedCopy } from '@/config/redaction';

/** Compared with a field's name in lower case, letters and digits only. */
const PERSONAL_FIELDS = new Set([
  'workerid',
  'email',
  'phone',
  'phonenumber',
  'authorization',
  'location',
  'rawlocation',
  'latitude',
  'longitude',
  'coords',
  'coordinates',
]);

function isPrivateField(name: string): boolean {
  const plainName = name.replace(/[^a-z0-9]/gi, '').toLowerCase();
  return PERSONAL_FIELDS.has(plainName) || isSecretField(plainName);
}

/** A copy that tells neither who the worker is nor where, and holds no secret; none for what is no record or list. */
export function sanitizeTelemetryContext(context: unknown): Record<string, unknown> | undefined {
  if (typeof context !== 'object' || context === null) return undefined;
  return redactedCopy(context, isPrivateField) as Record<string, unknown>;
}
