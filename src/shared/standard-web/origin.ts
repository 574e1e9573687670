/** An origin of a Standard Web app. With "*." in front of its host it stands for every direct subdomain. */
export interface StandardOrigin {
  origin: string;
  hostname: string;
  protocol: string;
  port: string;
}

const dnsLabel = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/;
const wildcardPrefix = /^(https?:\/\/)\*(?=\.)/i;
const placeholder = 'wildcard';

export function isDnsName(name: string): boolean {
  const labels = name.split('.');
  return name.length <= 253 && labels.length >= 2 && labels.every((label) => dnsLabel.test(label));
}

/** Parses an exact or wildcard origin. Plain HTTP is accepted only for the listed origins of local apps. */
export function parseOrigin(origin: string, httpOrigins: readonly string[] = []): StandardOrigin {
  const isWildcard = wildcardPrefix.test(origin);
  const url = URL.parse(isWildcard ? origin.replace(wildcardPrefix, `$1${placeholder}`) : origin);
  if (!url) return refuse();
  const restore = (text: string): string => (isWildcard ? text.replace(placeholder, '*') : text);
  const parsed: StandardOrigin = {
    origin: restore(url.origin),
    hostname: restore(url.hostname),
    protocol: url.protocol,
    port: url.port,
  };
  const isAllowedProtocol =
    parsed.protocol === 'https:' ||
    (parsed.protocol === 'http:' && httpOrigins.includes(parsed.origin));
  // The comparison also refuses paths, credentials, default ports and upper case.
  if (!isAllowedProtocol || parsed.origin !== origin || /[(){}\\;]/.test(origin)) return refuse();
  if (origin.includes('*') && !(isWildcard && isDnsName(parsed.hostname.slice(2)))) return refuse();
  return parsed;
}

/** Returns whether every URL of `inner` belongs to `outer`. */
export function coversOrigin(outer: StandardOrigin, inner: StandardOrigin): boolean {
  if (outer.origin === inner.origin) return true;
  if (!outer.hostname.startsWith('*.') || inner.hostname.startsWith('*.')) return false;
  const dot = inner.hostname.indexOf('.');
  return (
    outer.protocol === inner.protocol &&
    outer.port === inner.port &&
    dot > 0 &&
    inner.hostname.slice(dot) === outer.hostname.slice(1)
  );
}

function refuse(): never {
  throw new Error('Standard App origins must be exact or single-subdomain HTTPS origins');
}
