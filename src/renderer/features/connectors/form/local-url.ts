/** Returns whether the URL leads to this computer or to a private network, where plain HTTP is usual. */
export function isLocalConnectorUrl(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, hostname } = new URL(text);
  if (protocol !== 'http:' && protocol !== 'https:') return false;
  const host = hostname.replace(/\.$/, '');
  if (host === 'localhost' || host.endsWith('.localhost')) return true;
  if (host.startsWith('[')) return isLocalIpv6(host.slice(1, -1));
  const bytes = /^\d+\.\d+\.\d+\.\d+$/.test(host) ? host.split('.').map(Number) : undefined;
  return bytes !== undefined && isLocalIpv4(bytes);
}

/** Takes an address as `URL` writes it: in lower case and shortened. */
function isLocalIpv6(address: string): boolean {
  if (address === '::' || address === '::1') return true;
  const mapped = /^::ffff:([\da-f]{1,4}):([\da-f]{1,4})$/.exec(address);
  if (mapped) {
    const groups = mapped.slice(1).map((group) => Number.parseInt(group, 16));
    return isLocalIpv4(groups.flatMap((group) => [group >> 8, group & 0xff]));
  }
  const first = Number.parseInt(address, 16);
  return (first & 0xfe00) === 0xfc00 || (first & 0xffc0) === 0xfe80;
}

/** Covers the loopback, private, shared and link-local ranges, and the address that stands for any. */
function isLocalIpv4([first = 0, second = 0]: readonly number[]): boolean {
  return (
    [0, 10, 127].includes(first) ||
    (first === 100 && second >= 64 && second < 128) ||
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second < 32) ||
    (first === 192 && second === 168)
  );
}
