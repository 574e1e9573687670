import { createPublicKey, type KeyObject } from 'node:crypto';
import { isRecord } from '#shared/json.ts';

/** The public half of a key that signs packages. */
export interface AppSigningKey {
  readonly kid: string;
  readonly kty: 'EC';
  readonly crv: 'P-256';
  readonly x: string;
  readonly y: string;
  readonly alg: 'ES256';
  readonly use: 'sig';
  readonly status: 'active' | 'revoked';
}

const keyId = /^[\w-]{1,128}$/;
const privateMembers = ['d', 'p', 'q', 'dp', 'dq', 'qi', 'oth', 'k'];
const coordinateBytes = 32;

export function isSigningKeyId(value: unknown): value is string {
  return typeof value === 'string' && keyId.test(value);
}

/** Checks a key of a signing-key directory. Throws if it is not an ES256 key, or if it tells a secret. */
export function importAppSigningKey(jwk: unknown): { key: AppSigningKey; publicKey: KeyObject } {
  const invalid = (cause?: unknown) => new Error('Invalid NKAPP public signing key', { cause });
  if (!isRecord(jwk) || privateMembers.some((member) => member in jwk)) throw invalid();
  const { kid, kty, crv, x, y, alg, use, status } = jwk;
  if (
    !isSigningKeyId(kid) ||
    kty !== 'EC' ||
    crv !== 'P-256' ||
    alg !== 'ES256' ||
    use !== 'sig' ||
    (status !== 'active' && status !== 'revoked') ||
    !isCoordinate(x) ||
    !isCoordinate(y)
  ) {
    throw invalid();
  }
  try {
    const publicKey = createPublicKey({ key: { kty, crv, x, y }, format: 'jwk' });
    return { key: Object.freeze({ kid, kty, crv, x, y, alg, use, status }), publicKey };
  } catch (error) {
    throw invalid(error);
  }
}

function isCoordinate(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  const bytes = Buffer.from(value, 'base64url');
  // The comparison refuses second spellings of the same bytes.
  return bytes.length === coordinateBytes && bytes.toString('base64url') === value;
}

/** Returns the keys of a directory, which is given as parsed JSON or as it was received. */
export function parseAppSigningJwks(directory: unknown): readonly AppSigningKey[] {
  const value = directory instanceof Uint8Array ? parseBytes(directory) : directory;
  if (!isRecord(value) || !Array.isArray(value.keys)) throw invalidDirectory();
  const keys = new Map<string, AppSigningKey>();
  for (const jwk of value.keys) {
    const { key } = importAppSigningKey(jwk);
    if (keys.has(key.kid)) throw new Error('Duplicate kid in NKAPP signing key directory');
    keys.set(key.kid, key);
  }
  return Object.freeze([...keys.values()]);
}

function parseBytes(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (error) {
    throw invalidDirectory(error);
  }
}

function invalidDirectory(cause?: unknown): Error {
  return new Error('Invalid NKAPP signing key directory', { cause });
}

/** Tests whether two keys are the same pair, whatever their status is. */
export function hasSameMaterial(a: AppSigningKey, b: AppSigningKey): boolean {
  return a.kty === b.kty && a.crv === b.crv && a.x === b.x && a.y === b.y;
}
