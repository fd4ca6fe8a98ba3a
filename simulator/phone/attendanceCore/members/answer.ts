/** Everything passes as a copy, as it does between two processes. */
export async function answer<T>(work: () => T): Promise<T> {
  return structuredClone(work());
}

/** For the members that take one JSON text and answer one. */
export function overJson<Request>(work: (request: Request) => unknown): (text: string) => Promise<string> {
  return async (text) => JSON.stringify(work(JSON.parse(text) as Request) ?? null);
}
