/** Absent, or spaces only. */
export function isBlank(value: unknown): boolean {
  return value === null || value === undefined || (typeof value === 'string' && /^ *$/.test(value));
}

/** An id as it must stand everywhere: never empty, never padded. */
export function isIdentity(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value === value.trim();
}
