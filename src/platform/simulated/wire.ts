/**
 * Carries messages as JSON, with each byte array wrapped as base64 under a reserved key that
 * decoding looks for.
 */
const BYTES = '$bytes';
const PIECE = 0x8000;

function toBase64(bytes: Uint8Array): string {
  let text = '';
  for (let start = 0; start < bytes.length; start += PIECE) {
    // Spreading a large array at once could exceed the engine's limit on arguments, hence the
    // pieces.
    text += String.fromCharCode(...bytes.subarray(start, start + PIECE));
  }
  return btoa(text);
}

/** Messages as text; byte arrays stay byte arrays. */
export function encode(message: unknown): string {
  return JSON.stringify(message, (_, value: unknown) =>
    value instanceof Uint8Array ? { [BYTES]: toBase64(value) } : value,
  );
}

export function decode<Message>(text: string): Message {
  return JSON.parse(text, (_, value: unknown) => {
    // Null has no properties to read, hence the guard.
    const bytes = (value as { [BYTES]?: unknown } | null)?.[BYTES];
    return typeof bytes === 'string' ? Uint8Array.from(atob(bytes), (letter) => letter.charCodeAt(0)) : value;
  }) as Message;
}
