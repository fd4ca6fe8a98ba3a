import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';

export interface StoredObject {
  bytes: Buffer;
  contentType: string;
}

/** Raw bytes under keys, each a file of its own, and the secret that signs the addresses which lead to them. */
export class Objects {
  private readonly secret: Buffer;

  constructor(private readonly folder: string) {
    mkdirSync(folder, { recursive: true });
    const path = join(folder, 'secret');
    if (!existsSync(path)) writeFileAtomically(path, randomBytes(32));
    this.secret = readFileSync(path);
  }

  read(key: string): StoredObject | null {
    const path = this.pathOf(key);
    if (!existsSync(path)) return null;
    return { bytes: readFileSync(path), contentType: readFileSync(`${path}.type`, 'utf8') };
  }

  write(key: string, bytes: Uint8Array, contentType: string): void {
    const path = this.pathOf(key);
    writeFileAtomically(`${path}.type`, contentType);
    writeFileAtomically(path, bytes);
  }

  /** A path with a query that nobody can change without breaking it. */
  signedPath(path: string, grant: object): string {
    const text = Buffer.from(JSON.stringify(grant)).toString('base64url');
    return `${path}?grant=${text}&signature=${this.sign(path, text)}`;
  }

  /** Null unless `signedPath` made this address. */
  grantOf<Grant>({ pathname, searchParams }: URL): Grant | null {
    const text = searchParams.get('grant') ?? '';
    const [given, expected] = [
      Buffer.from(searchParams.get('signature') ?? ''),
      Buffer.from(this.sign(pathname, text)),
    ];
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
    return JSON.parse(Buffer.from(text, 'base64url').toString('utf8')) as Grant;
  }

  private sign(path: string, text: string): string {
    return createHmac('sha256', this.secret).update(`${path}?${text}`).digest('hex');
  }

  /** A key may hold anything that a phone sent, so it never becomes part of a path. */
  private pathOf(key: string): string {
    return join(this.folder, createHash('sha256').update(key).digest('hex'));
  }
}
