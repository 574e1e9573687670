import { isRecord, parseJson } from '#shared/json.ts';

export const mintPath = '/models/v1/keys';

interface MintEndpoint {
  url: string;
  source: 'ENGINE_MAAS_MINT_URL' | 'DOVRI_DEV_STACK' | 'ENGINE_MAAS_MINT_STACK' | 'gateway default';
}

/** Returns the address that issues gateway keys. A stack name stands for a sub-domain of the gateway's host. */
export function resolveMaasMintEndpoint(choices: {
  explicitUrl?: string;
  devStackDomain?: string;
  mintStackOrDomain?: string;
  gatewayBaseUrl: string;
}): MintEndpoint {
  const { explicitUrl, devStackDomain, mintStackOrDomain, gatewayBaseUrl } = choices;
  const urlOf = (stack: string): string => {
    const domain = stack.includes('.') ? stack : `${stack}.${new URL(gatewayBaseUrl).host}`;
    return new URL(mintPath, domain.includes('://') ? domain : `https://${domain}`).href;
  };
  if (explicitUrl) return { url: explicitUrl, source: 'ENGINE_MAAS_MINT_URL' };
  if (devStackDomain) return { url: urlOf(devStackDomain), source: 'DOVRI_DEV_STACK' };
  if (mintStackOrDomain) return { url: urlOf(mintStackOrDomain), source: 'ENGINE_MAAS_MINT_STACK' };
  return { url: new URL(mintPath, gatewayBaseUrl).href, source: 'gateway default' };
}

/** Describes an account token for the log, without anything that would let a reader use it. */
export function describeHostTokenShape(token: string) {
  const segments = token.split('.');
  if (segments.length !== 3) return { format: 'opaque', segments: segments.length } as const;
  const [{ alg, kid } = {}, { iss, aud, sub, user_id } = {}] = segments
    .slice(0, 2)
    .map(decodeSegment);
  const claims = { hasSub: typeof sub === 'string', hasUserId: typeof user_id === 'string' };
  return { format: 'jwt', alg, kid, iss, aud, ...claims } as const;
}

function decodeSegment(segment: string): Record<string, unknown> {
  const value = parseJson(Buffer.from(segment, 'base64url').toString());
  return isRecord(value) ? value : {};
}
