import { detectImageFormat } from '#main/lib/files/images/image-attachment.ts';
import { isOversizedPicture } from '#main/lib/files/viewing/picture-size.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { type NetworkFetch, toPublicFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { toHarmlessAddress } from '#platform/reader-process/shown-pictures.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';

const maxBytes = 32 * 1024 * 1024;
const timeoutMs = 30_000;

/**
 * Serves pictures to pages, which load none from the web by themselves: a crafted one could freeze the window. GET names an
 * address of the web. POST sends a data address, and is answered with one that is harmless.
 */
export async function servePagePicture(
  request: Request,
  fetch: NetworkFetch = getNetworkRuntime().getFetch(),
): Promise<Response> {
  try {
    if (request.method !== 'POST') {
      return await serveWebPicture(new URL(request.url).searchParams.get('url') ?? '', fetch);
    }
    const address = await toHarmlessAddress(await request.text());
    return new Response(address, { status: address === undefined ? 422 : 200 });
  } catch {
    return new Response(null, { status: 502 });
  }
}

async function serveWebPicture(url: string, fetch: NetworkFetch): Promise<Response> {
  const options = { headers: { Accept: 'image/*' }, signal: AbortSignal.timeout(timeoutMs) };
  const response = await followRedirects(url, (address) => toPublicFetch(fetch)(address, options));
  if (!response.ok) return new Response(null, { status: 404 });
  const bytes = await readBoundedBody(response, maxBytes);
  const declared = response.headers.get('content-type') ?? undefined;
  const { mediaType } = detectImageFormat(bytes, declared);
  if (!mediaType.startsWith('image/')) return new Response(null, { status: 415 });
  if (await isOversizedPicture(bytes)) return new Response(null, { status: 413 });
  return new Response(new Uint8Array(bytes), {
    headers: { 'content-type': mediaType, 'cache-control': 'private, max-age=86400' },
  });
}
