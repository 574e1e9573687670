import { createDecipheriv, createHash } from 'node:crypto';
import * as z from 'zod';
import {
  signedUserRecordSchema,
  USER_RECORD_CIPHER,
  VABU_TOKEN_PREFIX,
  vabuSignedText,
} from '#shared/request-signing.ts';
import type { Call } from './call.ts';

const payloadSchema = z.object({ info: z.base64() });

/**
 * Returns the access token inside a call's Vabu token, or undefined if that is malformed or sealed to another
 * request. The caller still has to check the access token.
 */
export function accessTokenOfSignedCall({
  headers,
  url,
  body,
}: Pick<Call, 'headers' | 'url' | 'body'>): string | undefined {
  const { authorization = '' } = headers;
  if (!authorization.startsWith(VABU_TOKEN_PREFIX)) return undefined;
  const [payload = '', digest] = authorization.slice(VABU_TOKEN_PREFIX.length).split('.');
  const key = String(headers['vabu-key']);
  const timestamp = String(headers['vabu-date']);
  const text = vabuSignedText({ payload, key, timestamp, body: body.toString(), url: url.href });
  if (createHash('md5').update(text).digest('hex') !== digest) return undefined;
  try {
    const { info } = payloadSchema.parse(JSON.parse(Buffer.from(payload, 'base64').toString()));
    const record = decrypt(Buffer.from(info, 'base64'), Buffer.from(key, 'base64'));
    return signedUserRecordSchema.parse(JSON.parse(record)).security_oauth_token;
  } catch {
    return undefined;
  }
}

function decrypt(sealed: Buffer, key: Buffer): string {
  const { algorithm, nonceBytes, tagBytes } = USER_RECORD_CIPHER;
  const decipher = createDecipheriv(algorithm, key, sealed.subarray(0, nonceBytes));
  decipher.setAuthTag(sealed.subarray(-tagBytes));
  const start = decipher.update(sealed.subarray(nonceBytes, -tagBytes));
  return Buffer.concat([start, decipher.final()]).toString();
}
