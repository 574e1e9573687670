import { isRecord } from '#shared/json.ts';

/** Returns the header of a compact JWS without verifying the signature. */
export function decodeJwtHeader(token: string): Record<string, unknown> {
  return decodeSegment(token, 0, 'header');
}

/** Returns the payload of a compact JWS without verifying the signature. */
export function decodeJwtPayload(token: string): Record<string, unknown> {
  return decodeSegment(token, 1, 'payload');
}

function decodeSegment(token: string, index: number, label: string): Record<string, unknown> {
  if (!/^[\w-]+\.[\w-]+\.[\w-]+$/.test(token)) throw new Error('JWT must be a compact JWS');
  const value: unknown = JSON.parse(Buffer.from(token.split('.')[index]!, 'base64url').toString());
  if (!isRecord(value)) throw new Error(`JWT ${label} must be an object`);
  return value;
}
