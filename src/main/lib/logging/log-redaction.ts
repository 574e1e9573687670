const urlMarker = '***';
const workbenchPrefix = '/identity-workbench/';

const sensitiveParameters = new Set([
  'access_token',
  'api_key',
  'apikey',
  'auth',
  'authorization',
  'client_secret',
  'code',
  'code_verifier',
  'credential',
  'id_token',
  'key',
  'password',
  'refresh_token',
  'scode',
  'secret',
  'security-token',
  'session',
  'sig',
  'sign',
  'signature',
  'state',
  'ticket',
  'token',
  'x-amz-credential',
  'x-amz-security-token',
  'x-amz-signature',
]);

/** Returns the URL without credentials and other secrets, so that it can be logged. */
export function sanitizeLogUrl(address: string | URL): string {
  if (!URL.canParse(address)) return '[invalid URL]';
  const url = new URL(address);
  const hasCredentials = url.username !== '' || url.password !== '';
  url.username = '';
  url.password = '';
  const isWorkbench = url.pathname.startsWith(workbenchPrefix);
  if (url.protocol === 'ui:' || url.pathname === '/mcp_app' || isWorkbench) {
    url.search = '';
    url.hash = '';
  }
  if (isWorkbench) url.pathname = `${workbenchPrefix}[resource]`;
  for (const name of Array.from(url.searchParams.keys())) {
    if (sensitiveParameters.has(name.toLowerCase())) url.searchParams.set(name, urlMarker);
  }
  // Some sign-in services return a token in the fragment.
  if (url.hash.includes('=')) url.hash = urlMarker;
  return hasCredentials ? url.href.replace('//', `//${urlMarker}@`) : url.href;
}

const quoted = String.raw`"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'`;
/** Kept out of `String.raw`, in which the build cannot escape the Chinese names. */
const secretNames = 'code|password|secret|token|密钥|令牌|授权码';
const namedSecret = new RegExp(
  String.raw`((?:${secretNames})["']?\s*[:=]\s*)(?:${quoted}|[^\s,;}&]+)`,
  'gi',
);
/** The values of these headers extend to the end of the line: "Bearer <token>", "a=1; b=2". */
const headerSecret = new RegExp(
  String.raw`((?:authorization|cookie)["']?\s*[:=]\s*)(?:${quoted}|[^\r\n]+)`,
  'gi',
);

/** Removes the values of tokens, passwords and credential headers from a text. */
export function redactSecrets(text: string): string {
  return text.replace(headerSecret, '$1[REDACTED]').replace(namedSecret, '$1[REDACTED]');
}
