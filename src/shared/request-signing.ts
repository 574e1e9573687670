import * as z from 'zod';

export const VABU_TOKEN_PREFIX = 'Bearer VABU.';

/** An encrypted user record is the nonce, the cipher text and the tag, in this order. */
export const USER_RECORD_CIPHER = {
  algorithm: 'aes-256-gcm',
  nonceBytes: 12,
  tagBytes: 16,
} as const;

export const signedUserRecordSchema = z.object({
  uid: z.string(),
  aid: z.string(),
  name: z.string(),
  email: z.string(),
  security_oauth_token: z.string(),
});
export type SignedUserRecord = z.infer<typeof signedUserRecordSchema>;

interface SealedFields {
  payload: string;
  key: string;
  timestamp: number | string;
  body: string;
  /** A full URL or only its path. */
  url: string;
}

/** Returns the text whose digest seals a Vabu token. */
export function vabuSignedText({ payload, key, timestamp, body, url }: SealedFields): string {
  const path = URL.canParse(url) ? new URL(url).pathname : url;
  const queryStart = path.indexOf('?');
  const target = withoutGatewayPrefix(queryStart > 0 ? path.slice(0, queryStart) : path);
  return [payload, key, timestamp, body, target].join('\n');
}

/** Removes the prefix that the gateway strips before a service sees the path. */
export function withoutGatewayPrefix(path: string): string {
  return path.replace(/^\/algo/, '');
}
