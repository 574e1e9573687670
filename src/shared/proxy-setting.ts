import * as z from 'zod';

/** The "proxy" setting. The mode defaults to the system proxy. */
export const proxySettingSchema = z.object({
  mode: z.enum(['manual', 'system', 'direct']).optional().catch('direct'),
  /** An http, https, socks5 or socks5h URL, used only in the "manual" mode. */
  url: z.string().optional(),
});

export type ProxySetting = z.infer<typeof proxySettingSchema>;

export type ProxyUrlError =
  | 'empty'
  | 'invalid_scheme'
  | 'invalid_format'
  | 'missing_host'
  | 'path_not_allowed'
  | 'missing_port'
  | 'invalid_port';

type ProxyUrlValidation =
  | { valid: true; error?: undefined }
  | { valid: false; error: ProxyUrlError };

/** Validates a proxy URL as the user typed it. */
export function validateProxyUrl(text: string): ProxyUrlValidation {
  const error = findProxyUrlError(text);
  return error ? { valid: false, error } : { valid: true };
}

function findProxyUrlError(text: string): ProxyUrlError | undefined {
  const address = text.trim();
  if (!address) return 'empty';
  if (!/^(?:https?|socks5h?):\/\//.test(address)) return 'invalid_scheme';
  if (!URL.canParse(address)) return 'invalid_format';
  const { hostname, pathname, search, hash } = new URL(address);
  if (!hostname) return 'missing_host';
  if ((pathname !== '' && pathname !== '/') || search || hash) return 'path_not_allowed';
  // The URL parser drops a scheme's default port, so read the port from the text.
  const [, port] = /^\w+:\/\/[^/?#]*:(\d+)(?:[/?#]|$)/.exec(address) ?? [];
  if (!port) return 'missing_port';
  return Number(port) > 0 ? undefined : 'invalid_port';
}

/** The proxy setting as a page may store it, with a validated URL. */
export const proxyChoiceSchema = proxySettingSchema.refine(
  ({ mode, url = '' }) => mode !== 'manual' || validateProxyUrl(url).valid,
);
