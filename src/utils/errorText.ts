/** An error's message, also when the error was made by another realm (native modules, workers), else the value's text. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : String(error);
}
