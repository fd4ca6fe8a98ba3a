function marker(type: string, value?: string | null): string {
  return JSON.stringify(value === undefined ? { __type: type } : { __type: type, value });
}

/**
 * One text for everything that means the same, however its fields are ordered: whoever watches a value keeps the last
 * text, and only acts when a new one differs.
 */
export function buildStableSnapshotSignature(value: unknown): string {
  const enclosing = new Set<object>();

  const write = (current: unknown): string => {
    switch (typeof current) {
      case 'undefined':
        return marker('undefined');
      case 'number':
        return Number.isFinite(current) ? JSON.stringify(current) : marker('nonfinite_number', String(current));
      case 'bigint':
      case 'function':
      case 'symbol':
        return marker(typeof current, String(current));
      case 'object':
        return current === null ? 'null' : writeObject(current);
      default:
        return JSON.stringify(current);
    }
  };

  const writeObject = (current: object): string => {
    if (current instanceof Date) return marker('date', Number.isNaN(current.getTime()) ? null : current.toISOString());
    if (enclosing.has(current)) return marker('circular');
    enclosing.add(current);
    const text = Array.isArray(current)
      ? `[${Array.from(current, write).join()}]`
      : `{${Object.entries(current)
          .sort(([a], [b]) => (a < b ? -1 : 1))
          .map(([name, field]) => `${JSON.stringify(name)}:${write(field)}`)
          .join()}}`;
    enclosing.delete(current);
    return text;
  };

  return write(value);
}
