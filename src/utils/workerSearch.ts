export function withoutAccents(text: string): string {
  return text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();
}

/** Whether every word of the query stands somewhere in the fields, whatever the accents, the case and the order. */
export function matchesWorkerSearch(query: string, fields: readonly unknown[]): boolean {
  const words = withoutAccents(query).split(/\s+/).filter(Boolean);
  const searched = withoutAccents(fields.filter((field) => typeof field === 'string').join(' '));
  return words.every((word) => searched.includes(word));
}
