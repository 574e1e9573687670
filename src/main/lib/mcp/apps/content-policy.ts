import { isAddressPrivate } from '#platform/sandbox-network/private-address.ts';
import { isRecord } from '#shared/json.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

const schemeSource = /^(?:https|wss|data|blob):$/i;
const hostSource =
  /^(?:(?<scheme>https|wss):\/\/)?(?<host>(?:\*\.)?[a-z0-9-]+(?:\.[a-z0-9-]+)*)(?::(?:\d{1,5}|\*))?(?:\/[\w!$&()*+./:=@~%-]*)?$/i;
const quotedSource =
  /^'(?:self|none|unsafe-inline|unsafe-eval|wasm-unsafe-eval|strict-dynamic|(?:nonce|sha256|sha384|sha512)-[\w+/-]+={0,2})'$/i;

/**
 * Returns the value as source expressions, none of which can add a directive or break the header. Services of this
 * computer and its network obey requests without a sign-in, so a view reaches none of them. Any name can lead to them,
 * but only without encryption, because they have no certificate for it.
 */
function toSourceExpressions(value: unknown): string[] {
  if (typeof value !== 'string') return [];
  if (schemeSource.test(value) || quotedSource.test(value)) return [value];
  const { scheme, host } = hostSource.exec(value)?.groups ?? {};
  if (host === undefined || isLocalHost(host)) return [];
  return scheme === undefined ? [`https://${value}`, `wss://${value}`] : [value];
}

export function isLocalHost(host: string): boolean {
  // The browser also takes numbers such as 2130706433 and 0x7f.1 for addresses.
  const name = URL.parse(`https://${host.replace('*.', '')}`)?.hostname;
  if (name === undefined || isLoopbackHost(name)) return true;
  return /^[\d.]+$/.test(name) && isAddressPrivate(name);
}

/** Returns the Content-Security-Policy for a view. `meta` is the metadata of its resource, written by the server. */
export function buildLegacyMcpAppCsp(meta: unknown): string {
  const ui = isRecord(meta) ? meta.ui : undefined;
  const csp = isRecord(ui) && isRecord(ui.csp) ? ui.csp : {};
  const read = (name: string): string[] => {
    const list = csp[name];
    return Array.isArray(list) ? list.flatMap(toSourceExpressions) : [];
  };
  const resources = read('resourceDomains');
  const connections = read('connectDomains');
  const frames = read('frameDomains');
  const local = ["'self'", 'data:', 'blob:'];
  const directives: [name: string, ...sources: string[]][] = [
    ['default-src', "'unsafe-inline'", 'data:', 'blob:'],
    ['script-src', "'unsafe-inline'", ...read('scriptSrcExtras'), ...resources],
    ['connect-src', ...(connections.length > 0 ? connections : ["'none'"])],
  ];
  if (frames.length > 0) directives.push(['frame-src', ...frames]);
  directives.push(
    ['media-src', ...local, ...resources, ...read('mediaDomains')],
    ['img-src', ...local, ...resources, ...read('imageDomains')],
  );
  if (resources.length > 0) {
    directives.push(
      ['font-src', ...resources, 'data:'],
      ['style-src', "'unsafe-inline'", ...resources],
    );
  }
  return directives.map((directive) => `${[...new Set(directive)].join(' ')};`).join(' ');
}
