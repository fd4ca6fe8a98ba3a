export type TextParams = Readonly<Record<string, string | number>>;

/** Fills every "{{name}}" in one pass, so that a value is never read as a placeholder or a pattern itself. */
export function fillPlaceholders(text: string, params: TextParams | undefined): string {
  if (!params) return text;
  return text.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  );
}

export function countOf(params: TextParams | undefined): number | null {
  const count = params && Object.hasOwn(params, 'count') ? params.count : null;
  return typeof count === 'number' ? count : null;
}
