import { createHash } from 'node:crypto';
import { bitmapAddress } from '#shared/files/image-type.ts';
import { readPicture } from './read-picture.ts';

const maxKept = 100;
const maxKeptLength = 200_000;
/** Drawing takes some milliseconds. A file that was made to do harm would take for ever. */
const timeoutMs = 5000;
/** The content is read into memory. Nothing larger could be drawn in time. */
const maxVectorBytes = 30 * 1024 * 1024;

/** Keeps failures too, so that a hostile file costs its time only once. */
const drawings = new Map<string, Promise<string | undefined>>();

/**
 * Returns an SVG file that looks like the given one and holds only a bitmap: a browser that draws a crafted one freezes and
 * fills the memory. Returns undefined if it cannot be drawn.
 */
export async function toHarmlessVector(svg: Uint8Array): Promise<string | undefined> {
  const key = createHash('sha256').update(svg).digest('base64');
  const drawing =
    drawings.get(key) ?? readPicture('drawVector', svg, {}, { timeoutMs, isOneOfMany: true });
  // The entries are in the order of their last use.
  drawings.delete(key);
  drawings.set(key, drawing);
  if (drawings.size > maxKept) drawings.delete(drawings.keys().next().value!);
  const drawn = await drawing;
  if (drawn && drawn.length > maxKeptLength) drawings.delete(key);
  return drawn;
}

/** Returns a data address that a page may draw. One of a bitmap stays as it is. */
export async function toHarmlessAddress(address: string): Promise<string | undefined> {
  if (bitmapAddress.test(address)) return address;
  const [, isBase64, data = ''] = /^data:[^,]*?(;\s*base64)?,(.*)$/is.exec(address) ?? [];
  const content = Buffer.from(decodeURIComponent(data), isBase64 ? 'base64' : 'utf8');
  const drawing = await toHarmlessVector(content);
  return drawing && `data:image/svg+xml,${encodeURIComponent(drawing)}`;
}

/** Returns the response as a page may draw it: an SVG file becomes a harmless one. A body must not exceed its stated length. */
export async function withHarmlessVector(response: Response): Promise<Response> {
  if (!/^image\/svg\b/i.test(response.headers.get('content-type') ?? '')) return response;
  if (Number(response.headers.get('content-length')) > maxVectorBytes) {
    await response.body?.cancel();
    return new Response(null, { status: 413 });
  }
  const harmless = await toHarmlessVector(new Uint8Array(await response.arrayBuffer()));
  if (harmless === undefined) return new Response(null, { status: 422 });
  const headers = new Headers(response.headers);
  for (const name of ['accept-ranges', 'content-length', 'content-range']) headers.delete(name);
  return new Response(harmless, { headers });
}
