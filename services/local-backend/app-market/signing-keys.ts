import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { formatSignatureComment } from '#shared/apps/signature-comment.ts';
import { StateFile } from '../core/state-file.ts';
import { TokenSigner } from '../sign-in/token-signer.ts';

const keySchema = z.object({
  kid: z.string(),
  status: z.enum(['active', 'revoked']),
  /** In PEM format. */
  privateKey: z.string(),
});

type SigningKey = z.infer<typeof keySchema>;

const endRecordBytes = 22;
const endRecordSignature = 0x06054b50;

/** Holds the keys that sign applications. The first one is made when it is needed. */
export class AppSigningKeys {
  readonly #state: StateFile<{ keys: SigningKey[] }>;

  constructor(folder: string) {
    this.#state = new StateFile({
      file: path.join(folder, 'app-signing-keys.json'),
      schema: z.object({ keys: z.array(keySchema) }),
      initial: () => ({ keys: [createKey()] }),
    });
  }

  /** The public directory. It keeps revoked keys, so that devices learn about them. */
  get directory(): object {
    this.#activeKey();
    const keys = this.#state.read().keys.map(({ kid, status, privateKey }) => {
      const { x, y } = readPublicKey(privateKey);
      return { kid, kty: 'EC', crv: 'P-256', x, y, alg: 'ES256', use: 'sig', status };
    });
    return { keys };
  }

  /** Returns the archive, which must have no comment, with its signature. */
  signArchive(archive: Buffer): Buffer {
    const { kid, privateKey } = this.#activeKey();
    const digest = createHash('sha256').update(archive).digest();
    const key = { key: privateKey, dsaEncoding: 'ieee-p1363' } as const;
    return addComment(archive, formatSignatureComment(kid, sign('sha256', digest, key)));
  }

  /** Returns whether a key that is still active has made the comment. */
  isInForce(comment: string): boolean {
    const { keys } = this.#state.read();
    return keys.some(({ kid, status }) => status === 'active' && comment.includes(`:${kid}:`));
  }

  /** Revokes all keys. The next signature is made with a new one. */
  revoke(): void {
    this.#state.update(({ keys }) => ({
      keys: keys.map((key) => ({ ...key, status: 'revoked' })),
    }));
  }

  #activeKey(): SigningKey {
    const known = this.#state.read().keys.find(({ status }) => status === 'active');
    if (known) return known;
    const key = createKey();
    this.#state.update(({ keys }) => ({ keys: [...keys, key] }));
    return key;
  }
}

/** Returns whether the archive ends without a comment, and so without a signature. */
export function isUnsigned(archive: Buffer): boolean {
  const at = archive.length - endRecordBytes;
  return (
    at >= 0 &&
    archive.readUInt32LE(at) === endRecordSignature &&
    archive.readUInt16LE(at + 20) === 0
  );
}

/** Returns the archive, which has no comment, with the given one. */
export function addComment(archive: Buffer, comment: string): Buffer {
  const commented = Buffer.concat([archive, Buffer.from(comment)]);
  commented.writeUInt16LE(comment.length, archive.length - 2);
  return commented;
}

function createKey(): SigningKey {
  const privateKey = TokenSigner.newKey();
  const { crv, kty, x, y } = readPublicKey(privateKey);
  // The id is the key's standard thumbprint.
  const kid = createHash('sha256').update(JSON.stringify({ crv, kty, x, y })).digest('base64url');
  return { kid, status: 'active', privateKey };
}

function readPublicKey(privateKey: string): JsonWebKey {
  return createPublicKey(createPrivateKey(privateKey)).export({ format: 'jwk' });
}
