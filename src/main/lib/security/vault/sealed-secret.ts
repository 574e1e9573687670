import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

/** A secret under its own key, so that it is not readable text in a memory dump. */
export interface SealedSecret {
  id: string;
  key: Buffer;
  iv: Buffer;
  tag: Buffer;
  ciphertext: Buffer;
}

export function encryptSecret(secret: string): SealedSecret {
  const [id, key, iv] = [randomBytes(16).toString('hex'), randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(id));
  const ciphertext = Buffer.concat([cipher.update(secret), cipher.final()]);
  return { id, key, iv, ciphertext, tag: cipher.getAuthTag() };
}

export function open({ id, key, iv, tag, ciphertext }: SealedSecret): string {
  const decipher = createDecipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(id)).setAuthTag(tag);
  return Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString();
}
