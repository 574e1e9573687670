import { createPrivateKey, createPublicKey, generateKeyPairSync, sign, verify } from 'node:crypto';
import type { KeyObject } from 'node:crypto';
import { parseJson } from '#shared/json.ts';

const algorithm = 'ES256';
const encoding = { dsaEncoding: 'ieee-p1363' } as const;

/** Signs and checks JSON web tokens with one key. */
export class TokenSigner {
  readonly #privateKey: KeyObject;
  readonly #publicKey: KeyObject;

  constructor(privateKey: string) {
    this.#privateKey = createPrivateKey(privateKey);
    this.#publicKey = createPublicKey(this.#privateKey);
  }

  static newKey(): string {
    const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    return privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
  }

  get publicKeys(): object {
    const key = this.#publicKey.export({ format: 'jwk' });
    return { keys: [{ ...key, alg: algorithm, use: 'sig', kid: 'local' }] };
  }

  sign(claims: object): string {
    const header = { alg: algorithm, typ: 'JWT', kid: 'local' };
    const content = [header, claims]
      .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
      .join('.');
    const key = { key: this.#privateKey, ...encoding };
    return `${content}.${sign('sha256', Buffer.from(content), key).toString('base64url')}`;
  }

  /** Returns the claims of the token, or undefined if this key did not sign it. */
  read(token: string): unknown {
    const end = token.lastIndexOf('.');
    const content = Buffer.from(token.slice(0, end));
    const signature = Buffer.from(token.slice(end + 1), 'base64url');
    const key = { key: this.#publicKey, ...encoding };
    if (!verify('sha256', content, key, signature)) return undefined;
    return parseJson(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
  }
}
