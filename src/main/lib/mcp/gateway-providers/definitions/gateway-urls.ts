/** The variable with the base URL of relative connector addresses. */
export const MCP_GATEWAY_BASE_URL_ENV_VAR = 'NUVIKWORK_MCP_GATEWAY_BASE_URL';

type Environment = Readonly<Record<string, string | undefined>>;

type UrlResult = { ok: true; url: string } | { ok: false; error: string };

type MetadataResult =
  | { ok: true; authorizationEndpoint: string; tokenEndpoint: string }
  | { ok: false; error: string };

/** Returns the https address of a gateway connector. A relative one is joined onto the configured base. */
export function resolveGatewayMcpUrl(
  address: string,
  environment: Environment = process.env,
): UrlResult {
  const url = address.trim();
  if (!url) return refuse('server url is empty');
  if (isHttps(url)) return { ok: true, url };
  if (/^http:\/\//i.test(url)) return refuse(`refusing non-https MCP url: ${url}`);
  const base = environment[MCP_GATEWAY_BASE_URL_ENV_VAR]?.trim();
  if (!base) {
    return refuse(
      `server url is relative (${url}) and ${MCP_GATEWAY_BASE_URL_ENV_VAR} is not configured`,
    );
  }
  const directory = base.endsWith('/') ? base : `${base}/`;
  if (!URL.canParse(url, directory))
    return refuse(`cannot join relative url ${url} onto base ${base}`);
  const joined = new URL(url, directory).href;
  return isHttps(joined)
    ? { ok: true, url: joined }
    : refuse(`joined MCP url is not https: ${joined}`);
}

/** Accepts discovered metadata only if both endpoints are absolute https addresses. */
export function validateDiscoveredGatewayMetadata(
  metadata: { authorization_endpoint?: string; token_endpoint?: string } | null | undefined,
): MetadataResult {
  if (!metadata) return refuse('discovery returned no metadata');
  const endpoints = {
    authorization_endpoint: metadata.authorization_endpoint?.trim(),
    token_endpoint: metadata.token_endpoint?.trim(),
  };
  const { authorization_endpoint: authorization, token_endpoint: token } = endpoints;
  if (!authorization || !token) {
    return refuse(
      `discovery metadata missing endpoints (authorization=${authorization || '<none>'}, token=${token || '<none>'})`,
    );
  }
  for (const [field, value] of Object.entries({
    authorization_endpoint: authorization,
    token_endpoint: token,
  })) {
    if (!URL.canParse(value)) return refuse(`discovery ${field} is not an absolute url: ${value}`);
    if (!isHttps(value)) return refuse(`discovery ${field} is not https: ${value}`);
  }
  return { ok: true, authorizationEndpoint: authorization, tokenEndpoint: token };
}

export function isHttps(url: string): boolean {
  return /^https:\/\//i.test(url);
}

function refuse(error: string): { ok: false; error: string } {
  return { ok: false, error };
}
