import * as z from 'zod';

/** The setting "proxy". Without a mode it is that of the system. */
export const proxySettingSchema = z.object({
  mode: z.enum(['manual', 'system', 'direct']).optional().catch('direct'),
  /** http, https, socks5 or socks5h; only the mode "manual" uses it. */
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

/** What is wrong with the address of a proxy as somebody has typed it; undefined when it can be used. */
export function validateProxyUrl(text: string): ProxyUrlError | undefined {
  const address = text.trim();
  if (!address) return 'empty';
  if (!/^(?:https?|socks5h?):\/\//.test(address)) return 'invalid_scheme';
  if (!URL.canParse(address)) return 'invalid_format';
  const { hostname, pathname } = new URL(address);
  if (!hostname) return 'missing_host';
  if (pathname !== '' && pathname !== '/') return 'path_not_allowed';
  // The parser drops a port that is the usual one of its scheme.
  const [, port] = /^\w+:\/\/[^/?#]*:(\d+)(?:[/?#]|$)/.exec(address) ?? [];
  if (!port) return 'missing_port';
  return Number(port) > 0 ? undefined : 'invalid_port';
}

/** The same, as a page may store it. */
export const proxyChoiceSchema = proxySettingSchema.refine(
  ({ mode, url = '' }) => mode !== 'manual' || !validateProxyUrl(url),
);
