import { isRecord } from '#shared/json.ts';
import { KpwManagedAuthError } from './managed-auth-error.ts';

export interface KpwTokenMaterial {
  readonly accessToken: string;
  /** The organisation of the token, or null if the service names none. */
  readonly corpId: string | null;
  /** When the answer arrived, in epoch milliseconds by this computer's clock. */
  readonly issuedAtMs: number;
  readonly expiresAtMs: number;
}

type Fields = Record<string, unknown>;
type Material = Pick<KpwTokenMaterial, 'accessToken' | 'corpId' | 'expiresAtMs'>;

/** Reads a credential in any of the three forms in which services send it. Throws `KPW_TOKEN_RESPONSE_INVALID`. */
export function normalizeKpwAccessTokenResponse(
  response: unknown,
  {
    receivedAtMs = Date.now(),
    expectedCorpId,
  }: { receivedAtMs?: number; expectedCorpId?: string } = {},
): KpwTokenMaterial {
  if (!isRecord(response) || !isTime(receivedAtMs)) throw invalidResponse();
  if (expectedCorpId !== undefined && !isTrimmed(expectedCorpId)) throw invalidResponse();
  const material = readMaterial(response, receivedAtMs);
  const isForeign =
    expectedCorpId !== undefined && ![null, expectedCorpId].includes(material.corpId);
  if (isForeign) throw invalidResponse();
  return Object.freeze({ ...material, issuedAtMs: receivedAtMs });
}

function readMaterial(response: Fields, receivedAtMs: number): Material {
  if (Object.hasOwn(response, 'items')) {
    return readConnectorCredentialsTokenMaterial(response, receivedAtMs);
  }
  const hasExpiry = Object.hasOwn(response, 'expires_at') || Object.hasOwn(response, 'expiresAt');
  return hasExpiry
    ? readIamTokenMaterial(response, receivedAtMs)
    : readLegacyTokenMaterial(response, receivedAtMs);
}

function readConnectorCredentialsTokenMaterial({ items }: Fields, receivedAtMs: number): Material {
  if (!Array.isArray(items) || !items.every(isRecord)) throw invalidResponse();
  const [item, ...others] = items.filter(({ integration_key: key }) => key === 'tamblo');
  if (!item || others.length > 0 || item.status !== 'success' || !isRecord(item.credentials)) {
    throw invalidResponse();
  }
  return readIamTokenMaterial(item.credentials, receivedAtMs);
}

function readIamTokenMaterial(fields: Fields, receivedAtMs: number): Material {
  const corpId = readAlias(fields, 'corp_id', 'corpId') ?? null;
  if (corpId !== null && !isText(corpId)) throw invalidResponse();
  const expiresAtMs = toEpochMs(readAlias(fields, 'expires_at', 'expiresAt'));
  if (!isTime(expiresAtMs) || expiresAtMs <= receivedAtMs) throw invalidResponse();
  return { accessToken: readToken(fields), corpId, expiresAtMs };
}

function readLegacyTokenMaterial(fields: Fields, receivedAtMs: number): Material {
  const lifetime = readAlias(fields, 'expires_in', 'expireIn');
  const { corpId } = fields;
  if (!Number.isSafeInteger(lifetime) || Number(lifetime) <= 0 || !isText(corpId)) {
    throw invalidResponse();
  }
  const expiresAtMs = receivedAtMs + Number(lifetime) * 1000;
  if (!isTime(expiresAtMs)) throw invalidResponse();
  return { accessToken: readToken(fields), corpId, expiresAtMs };
}

function readToken(fields: Fields): string {
  const token = readAlias(fields, 'access_token', 'accessToken');
  if (!isText(token)) throw invalidResponse();
  return token;
}

/** Returns the value under either spelling. Two different values are no valid answer. */
function readAlias(fields: Fields, name: string, alias: string): unknown {
  const [value, other] = [fields[name], fields[alias]];
  if (value !== undefined && other !== undefined && value !== other) throw invalidResponse();
  return value ?? other;
}

/** Reads a date text, seconds or milliseconds. */
function toEpochMs(value: unknown): number {
  if (typeof value === 'string' && !/^\d+$/.test(value)) return Date.parse(value);
  const time = typeof value === 'string' ? Number(value) : value;
  if (typeof time !== 'number') return Number.NaN;
  return time < 1e11 ? Math.round(time * 1000) : time;
}

const isTime = (value: number): boolean => Number.isSafeInteger(value) && value >= 0;
const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';
const isTrimmed = (value: string): boolean => value !== '' && value === value.trim();

function invalidResponse(): KpwManagedAuthError {
  return new KpwManagedAuthError('KPW_TOKEN_RESPONSE_INVALID');
}
