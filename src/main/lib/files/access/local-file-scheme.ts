import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { errorCode } from '#shared/errors.ts';
import { parseByteRange } from '#shared/files/byte-range.ts';
import { getLocalFilePathFromUrl } from '#shared/messages/local-paths.ts';
import { isOversizedPicture } from '../viewing/picture-size.ts';
import { getLocalFileAccess, type LocalFileAccess } from './local-file-access.ts';

/** Only media is served. Text goes through the preview procedure. */
const servedTypes = /^(?:image|audio|video)\/|^application\/pdf$/;

/** Lets pages load a file that the user has picked or dropped. */
export function allowPickedFile(file: string): void {
  getLocalFileAccess().allowPickedFile(file);
}

/**
 * Answers a `local-file:` request for the signed-in identity, with 403 for a file that it may not see.
 * The query parameter `subChatId` names the conversation that the file belongs to.
 */
export async function serveLocalFile(
  request: Request,
  access: Pick<LocalFileAccess, 'authorize'> = getLocalFileAccess(),
  platform: string = process.platform,
): Promise<Response> {
  try {
    const scope = captureLocalIdentityScope();
    const requested = getLocalFilePathFromUrl(request.url, platform === 'win32');
    const subChatId = new URL(request.url).searchParams.get('subChatId') ?? undefined;
    const file = await runWithChatIdentityScope(scope, () =>
      access.authorize(requested, subChatId),
    );
    // Loaded on demand because its table is large. The bundler exposes only the default export.
    const { default: mimeTypes } = await import('mime-types');
    const type = mimeTypes.lookup(file) || '';
    const stats = await stat(file);
    assertLocalIdentityScope(scope);
    if (!stats.isFile() || !servedTypes.test(type)) return new Response(null, { status: 403 });
    if (await isOversizedPicture(file)) return new Response(null, { status: 413 });
    return streamFile(file, { type, size: stats.size }, request.headers.get('range'));
  } catch (error) {
    return new Response(null, { status: errorCode(error) === 'ENOENT' ? 404 : 403 });
  }
}

function streamFile(
  file: string,
  { type, size }: { type: string; size: number },
  rangeHeader: string | null,
): Response {
  const range = parseByteRange(rangeHeader, size);
  if (range === 'unsatisfiable') {
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  // The file may have grown since its size was taken.
  const content = size > 0 ? createReadStream(file, { start, end }) : Readable.from([]);
  return new Response(Readable.toWeb(content) as ReadableStream, {
    status: range ? 206 : 200,
    headers: {
      'content-type': type,
      'content-length': String(end - start + 1),
      ...(range && { 'content-range': `bytes ${range.start}-${range.end}/${size}` }),
      'accept-ranges': 'bytes',
      'cache-control': 'no-cache',
      'x-content-type-options': 'nosniff',
      // An SVG file that is opened as a document could otherwise run scripts.
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    },
  });
}
