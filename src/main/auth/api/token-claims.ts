import { isRecord, parseJson } from '#shared/json.ts';

/** What a token says of itself; nobody has checked its signature. */
export function readTokenClaims(token: string): Record<string, unknown> | undefined {
  const [, claims = '', ...others] = token.split('.');
  const parsed = parseJson(Buffer.from(claims, 'base64url').toString());
  return others.length === 1 && isRecord(parsed) ? parsed : undefined;
}
