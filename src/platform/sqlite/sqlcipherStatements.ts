const HEX_KEY = /^[0-9a-f]{64}$/;

const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`;

function assertKey(hexKey: string): void {
  if (!HEX_KEY.test(hexKey)) throw new Error('Database key is not 64 hex digits');
}

type Execute = (sql: string) => Promise<unknown>;

/** The cipher's own statements hold the key as text, so that no failure may carry its statement on. */
export async function applyKey(execute: Execute, hexKey: string): Promise<void> {
  assertKey(hexKey);
  await execute(`PRAGMA key = "x'${hexKey}'"`).catch(() => {
    throw new Error('Database key could not be applied');
  });
}

/** An empty key attaches a plaintext file. */
export async function attachDatabase(
  execute: Execute,
  path: string,
  schemaName: string,
  hexKey: string,
): Promise<void> {
  if (hexKey !== '') assertKey(hexKey);
  const key = hexKey === '' ? "''" : `"x'${hexKey}'"`;
  await execute(`ATTACH DATABASE ${quoted(path)} AS ${schemaName} KEY ${key}`).catch((error: Error) => {
    throw new Error(`Database file could not be attached: ${error.message.replaceAll(hexKey || '\0', '')}`);
  });
}

export const exportStatement = (schemaName: string) => `SELECT sqlcipher_export(${quoted(schemaName)})`;
