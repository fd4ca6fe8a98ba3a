/*
 * Signs text with an EC key on P-256 that is kept as a PEM file, and gives out its public half and
 * a hash by which the key can be named. Each public member goes through one private method, so the
 * file is read, or the key made and written, at the first call, and the object stays in memory
 * after that.
 */
import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';

/** The installation's own signing key, made at its first use. */
export class DeviceKey {
  private key: KeyObject | null = null;

  constructor(private readonly path: string) {}

  /** SPKI, in base64. */
  get publicKey(): string {
    return this.publicKeyBytes().toString('base64');
  }

  get keyId(): string {
    return `sha256:${createHash('sha256').update(this.publicKeyBytes()).digest('hex')}`;
  }

  sign(text: string): string {
    return sign('sha256', Buffer.from(text), this.privateKey()).toString('base64');
  }

  private publicKeyBytes(): Buffer {
    return createPublicKey(this.privateKey()).export({ type: 'spki', format: 'der' });
  }

  private privateKey(): KeyObject {
    this.key ??= this.read() ?? this.create();
    return this.key;
  }

  private read(): KeyObject | null {
    try {
      return createPrivateKey(readFileSync(this.path, 'utf8'));
    } catch (error) {
      // A missing file means first use. Any other failure is thrown, as a new key would otherwise
      // replace one that may still exist.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
  }

  private create(): KeyObject {
    const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    mkdirSync(dirname(this.path), { recursive: true });
    writeFileAtomically(this.path, privateKey.export({ type: 'pkcs8', format: 'pem' }) as string);
    return privateKey;
  }
}
