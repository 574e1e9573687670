import {
  createCipheriv,
  createHash,
  createHmac,
  publicEncrypt,
  randomBytes,
  randomUUID,
} from 'node:crypto';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import {
  type SignedUserRecord,
  USER_RECORD_CIPHER,
  VABU_TOKEN_PREFIX,
  vabuSignedText,
  withoutGatewayPrefix,
} from '#shared/request-signing.ts';

/** The deployment's signing values. The local back end needs neither. */
interface SigningKeys {
  /** The secret that the deployment shares with its services. It is never logged. */
  salt?: string;
  /** The services' RSA public key, as Base64 of its DER (SPKI) form. */
  publicKey?: string;
}

interface EncryptedUser {
  info: string;
  key: string;
  uid: string;
}

export interface AuthHeaderOptions {
  url: string;
  path: string;
  idePlatform: string;
  ideVersion: string;
  osPlatform: string;
  machineToken?: string;
  user?: { uid: string; token: string; name: string; email: string };
  body?: string;
  method?: string;
}

interface TokenOptions {
  url: string;
  body: string;
  /** Seconds since the epoch. */
  timestamp?: number;
  vabuVersion?: string;
  ideVersion?: string;
}

interface MachineRequest {
  requestId: string;
  body: Uint8Array;
  productVersion: string;
  machineToken: string;
  method: string;
  path: string;
}

/** Returns the headers that identify the client and prove who sends a request: the user, else the device. */
export function buildAsrAuthHeaders(
  options: AuthHeaderOptions,
  keys = readSigningKeys(),
): Record<string, string> {
  const requestId = randomUUID();
  return {
    'X-Request-Id': requestId,
    'X-IDE-Platform': options.idePlatform,
    'X-Version': options.ideVersion,
    'X-Machine-OS': options.osPlatform,
    ...(options.machineToken && {
      'X-Machine-Id': options.machineToken,
      'X-Machine-Type': 'desktop',
    }),
    ...buildProof(options, requestId, keys),
  };
}

function buildProof(
  { url, path, ideVersion, machineToken, user, body, method = 'GET' }: AuthHeaderOptions,
  requestId: string,
  keys: SigningKeys,
): Record<string, string> {
  if (user) {
    const { uid, name, email, token } = user;
    const record = { uid, aid: '', name, email, security_oauth_token: token };
    const encrypted = encryptUserInfo(record, keys);
    const proof = generateAuthToken(encrypted, { url, body: body ?? '', ideVersion });
    return {
      'Vabu-User': proof.userId,
      'Vabu-Key': proof.key,
      'Vabu-Date': String(proof.timestamp),
      Authorization: proof.authToken,
    };
  }
  if (!machineToken) return {};
  const request = { requestId, productVersion: ideVersion, machineToken, method, path };
  const { timestamp, signature } = signRequest(
    { ...request, body: Buffer.from(body || '0') },
    keys,
  );
  return { 'X-Client-Timestamp': timestamp, Authorization: `Signature ${signature}` };
}

/**
 * Encrypts the user record under a new key, which is wrapped with the services' public key. Without one the key
 * is sent as it is, and TLS alone protects the record, as it does a bearer token.
 */
export function encryptUserInfo(
  record: SignedUserRecord,
  { publicKey } = readSigningKeys(),
): EncryptedUser {
  const secret = randomBytes(32);
  const nonce = randomBytes(USER_RECORD_CIPHER.nonceBytes);
  const cipher = createCipheriv(USER_RECORD_CIPHER.algorithm, secret, nonce);
  const sealed = [
    nonce,
    cipher.update(JSON.stringify(record)),
    cipher.final(),
    cipher.getAuthTag(),
  ];
  const key = publicKey ? wrapKey(secret, publicKey) : secret;
  return {
    info: Buffer.concat(sealed).toString('base64'),
    key: key.toString('base64'),
    uid: record.uid,
  };
}

function wrapKey(secret: Buffer, publicKey: string): Buffer {
  const pem = `-----BEGIN PUBLIC KEY-----\n${publicKey}\n-----END PUBLIC KEY-----`;
  return publicEncrypt({ key: pem, oaepHash: 'sha256' }, secret);
}

/** Returns the token that carries the encrypted user, sealed to one request's path and body. */
export function generateAuthToken({ info, key, uid }: EncryptedUser, options: TokenOptions) {
  const { url, body, timestamp = nowInSeconds() } = options;
  const { vabuVersion = '1.0.0', ideVersion = '1.0.0' } = options;
  const fields = { version: 'v1', requestId: randomUUID(), info, vabuVersion, ideVersion };
  const payload = Buffer.from(JSON.stringify(fields)).toString('base64');
  // The services fix the digest algorithm.
  const digest = createHash('md5')
    .update(vabuSignedText({ payload, key, timestamp, body, url }))
    .digest('hex');
  return { authToken: `${VABU_TOKEN_PREFIX}${payload}.${digest}`, key, userId: uid, timestamp };
}

/** Signs a request on behalf of the device alone. */
export function signRequest(
  { requestId, body, productVersion, machineToken, method, path }: MachineRequest,
  { salt = '' } = readSigningKeys(),
): { timestamp: string; signature: string } {
  const key = sha256Hex([salt, productVersion, machineToken].join(':'));
  const timestamp = String(nowInSeconds());
  const target = withoutGatewayPrefix(path);
  const text = [method, target, requestId, machineToken, timestamp, sha256Hex(body)].join('\n');
  return { timestamp, signature: createHmac('sha256', key).update(text).digest('hex') };
}

function readSigningKeys(): SigningKeys {
  const variables = loadDovriDotEnv();
  return {
    salt: variables.NUVIKWORK_SIGNING_SALT,
    publicKey: variables.NUVIKWORK_SIGNING_PUBLIC_KEY,
  };
}

function nowInSeconds(): number {
  return Math.floor(Date.now() / 1000);
}
