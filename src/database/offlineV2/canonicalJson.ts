/** Compact JSON with the members of every record in order of their UTF-16 units, so equal contents give equal texts. */
export function canonicalPayloadJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalPayloadJson).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const record = value as Record<string, unknown>;
  const members = Object.keys(record)
    .filter((name) => record[name] !== undefined)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${canonicalPayloadJson(record[name])}`);
  return `{${members.join(',')}}`;
}
