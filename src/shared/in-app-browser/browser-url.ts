export const IN_APP_BROWSER_ALLOWED_PROTOCOLS: readonly string[] = ['http:', 'https:'];

const scheme = /^[a-z][a-z\d+.-]*:/i;
const ipv4Address = /^\d+\.\d+\.\d+\.\d+$/;

/** Returns the absolute address for typed or linked text, or undefined if the browser may not show it. */
export function normalizeInAppBrowserUrl(text: string): string | undefined {
  const trimmed = text.trim();
  if (!trimmed) return undefined;
  const candidate = scheme.test(trimmed) ? trimmed : `https://${trimmed}`;
  if (!URL.canParse(candidate)) return undefined;
  const url = new URL(candidate);
  if (!IN_APP_BROWSER_ALLOWED_PROTOCOLS.includes(url.protocol) || !url.hostname) return undefined;
  // Chromium escapes blanks in a host name, which Node refuses.
  if (url.hostname.includes('%')) return undefined;
  // The parser turns forms such as "2130706433" and "0x7f.1" into an address that the user has not read.
  if (ipv4Address.test(url.hostname) && writtenHost(candidate) !== url.hostname) return undefined;
  return url.href;
}

function writtenHost(candidate: string): string | undefined {
  const authority = /^https?:\/\/([^/?#\\]*)/i.exec(candidate)?.[1];
  return authority?.split('@').at(-1)?.split(':')[0];
}
