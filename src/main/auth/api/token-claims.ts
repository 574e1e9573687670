import { isRecord, parseJson } from '#shared/json.ts';

/** Decodes the claims of a token without verifying its signature. */
export function readTokenClaims(token: string): Record<string, unknown> | undefined {
  const [, claims = '', ...others] = token.split('.');
  const parsed = parseJson(Buffer.from(claims, 'base64url').toString());
  return others.length === 1 && isRecord(parsed) ? parsed : undefined;
}
