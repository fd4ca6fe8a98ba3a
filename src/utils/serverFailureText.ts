const SERVER_WORDS = ['convex', 'queue task', 'request id', 'server error called by client'];

/** Words of the backend, or an id of it. */
export function isServerFailureText(lower: string): boolean {
  return SERVER_WORDS.some((word) => lower.includes(word)) || /[0-9a-f]{10}/.test(lower);
}
