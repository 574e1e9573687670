import { isRecord } from '#shared/json.ts';

const schemeSource = /^[a-z][a-z0-9+.-]*:$/i;
const hostSource =
  /^(?:[a-z][a-z0-9+.-]*:\/\/)?(?:\*|(?:\*\.)?[a-z0-9-]+(?:\.[a-z0-9-]+)*|\[[0-9a-f:.]+\])(?::(?:\d{1,5}|\*))?(?:\/[\w!$&()*+./:=@~%-]*)?$/i;
const quotedSource =
  /^'(?:self|none|unsafe-inline|unsafe-eval|wasm-unsafe-eval|strict-dynamic|(?:nonce|sha256|sha384|sha512)-[\w+/-]+={0,2})'$/i;

/** Returns whether the text is one source expression, which cannot add a directive or break the header. */
function isSourceExpression(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    [schemeSource, hostSource, quotedSource].some((pattern) => pattern.test(value))
  );
}

/** Returns the Content-Security-Policy for a view. `meta` is the metadata of its resource, written by the server. */
export function buildLegacyMcpAppCsp(meta: unknown): string {
  const ui = isRecord(meta) ? meta.ui : undefined;
  const csp = isRecord(ui) && isRecord(ui.csp) ? ui.csp : {};
  const read = (name: string): string[] => {
    const list = csp[name];
    return Array.isArray(list) ? list.filter(isSourceExpression) : [];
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
