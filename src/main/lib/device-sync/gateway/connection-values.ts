import { isRecord, parseJson } from '#shared/json.ts';

/** Describes the user's proxy to a client that opens its own connections to the gateway. */
export function createGatewayNetworkPolicy(
  { proxyUrl, noProxy }: { proxyUrl?: string; noProxy?: string },
  revision: number,
) {
  const common = { revision, noProxy, useSystemCa: true };
  if (!proxyUrl) return { ...common, proxyMode: 'direct', allowDirectFallback: true };
  const scheme = proxyUrl.includes('://') ? proxyUrl.split('://', 1)[0]!.toLowerCase() : '';
  const proxyMode = ['socks5', 'socks5h'].includes(scheme) ? scheme : 'http_connect';
  // What is meant for a proxy never leaves by another way.
  return { ...common, proxyMode, proxyUrl, allowDirectFallback: false };
}

interface GatewayCredential {
  token: string;
  subject: string;
  orgId: string | null;
  expiresAtMs: number | null;
}

/** Reads the claims of a gateway token. The signature is not checked: only the gateway can do that. */
export function readCredential(token: string): GatewayCredential | null {
  const parts = token.split('.');
  if (parts.length !== 3 || parts.includes('')) return null;
  const [header, claims] = parts.map((part) =>
    parseJson(Buffer.from(part, 'base64url').toString()),
  );
  if (!isRecord(header) || header.alg !== 'HS256' || !isRecord(claims)) return null;
  const { sub: subject, exp, biz_org_id: orgId } = claims;
  if (typeof subject !== 'string' || !subject) return null;
  if (exp !== undefined && !(typeof exp === 'number' && Number.isFinite(exp))) return null;
  return {
    token,
    subject,
    orgId: typeof orgId === 'string' && orgId ? orgId : null,
    expiresAtMs: exp === undefined ? null : exp * 1000,
  };
}
