import * as z from 'zod';

const MATERIAL_RELAY_SCHEME = 'duderoziz-ovivuvuzi';
export const MATERIAL_RELAY_ORIGIN = `${MATERIAL_RELAY_SCHEME}://materials`;
export const MATERIAL_RELAY_PATH = '/library';
/** The guests' browser knows no schemes of ours, so it loads the relay page from this host. */
export const MATERIAL_RELAY_HOST = 'materials.localhost';

const embedSchema = z.object({
  /** Where the library is shown. */
  context: z.enum(['library']),
  /** What the library may offer there. */
  features: z
    .string()
    .transform((text) => text.split(','))
    .pipe(z.array(z.enum(['browse', 'download'])).min(1)),
});

export const MATERIAL_RELAY_QUERY = '?context=library&features=browse,download';

interface RelayOptions {
  /** The origin of the remote library. */
  origin: string;
  hostVersion: string;
  /** Whether the signed-in identity may see the library now. */
  isOpen: () => boolean;
}

/** Converts an address of the relay origin to the one that a guest loads. Others are returned unchanged. */
export function toGuestAddress(address: string): string {
  return address.replace(`${MATERIAL_RELAY_ORIGIN}/`, `http://${MATERIAL_RELAY_HOST}/`);
}

/** Returns a handler that serves the page in which the remote library is embedded. Other origins get no answer. */
export function createRelayRoute({ origin, hostVersion, isOpen }: RelayOptions) {
  return (request: Pick<Request, 'url' | 'method'>): Response | undefined => {
    const address = new URL(request.url);
    const isRelay =
      `${address.protocol}//${address.host}` === MATERIAL_RELAY_ORIGIN ||
      (address.protocol === 'http:' && address.hostname === MATERIAL_RELAY_HOST);
    if (!isRelay) return undefined;
    if (request.method !== 'GET') return refuse(403);
    if (address.pathname !== MATERIAL_RELAY_PATH || !isOpen()) return refuse(404);
    const { data } = embedSchema.safeParse(Object.fromEntries(address.searchParams));
    if (!data) return refuse(400);
    const embedded = new URL(origin);
    embedded.searchParams.set('embed', data.context);
    embedded.searchParams.set('features', data.features.join(','));
    embedded.searchParams.set('host', hostVersion);
    return new Response(buildDocument(embedded), {
      headers: {
        'cache-control': 'no-store',
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': `default-src 'none'; style-src 'unsafe-inline'; frame-src ${embedded.origin}; base-uri 'none'; form-action 'none'`,
        'referrer-policy': 'no-referrer',
        'x-content-type-options': 'nosniff',
      },
    });
  };
}

const refuse = (status: number): Response => new Response(null, { status });

function buildDocument(embedded: URL): string {
  const source = embedded.href.replaceAll('&', '&amp;').replaceAll('"', '&quot;');
  return `<!doctype html>
<meta charset="utf-8">
<title>Materials</title>
<style>html, body, iframe { width: 100%; height: 100%; margin: 0; border: 0; display: block }</style>
<iframe src="${source}" allow="clipboard-read; clipboard-write"></iframe>`;
}
