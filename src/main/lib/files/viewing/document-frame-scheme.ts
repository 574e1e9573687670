import { readFile } from 'node:fs/promises';
import path from 'node:path';
import mimeTypes from 'mime-types';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { errorCode } from '#shared/errors.ts';
import { documentFramePolicy } from '#shared/files/viewed-files.ts';

const builtFile = /^\/((?:document|diagram)-frame\.html|assets\/\w[\w.-]*)$/;
/** The character maps, fonts and picture decoders that PDF.js fetches when a file needs them. */
const pdfResource = /^\/pdfjs\/((?:cmaps|standard_fonts|wasm|iccs)\/\w[\w.-]*)$/;

/** Serves the frames for documents and diagrams, and their code. It serves no user files: the window posts those. */
export async function serveDocumentFrame(request: Request): Promise<Response> {
  const file = findFile(new URL(request.url).pathname);
  if (!file) return new Response(null, { status: 404 });
  try {
    return new Response(await readFile(file), {
      headers: {
        'content-type': mimeTypes.contentType(path.extname(file)) || 'application/octet-stream',
        'content-security-policy': documentFramePolicy,
        'cache-control': file.endsWith('.html') ? 'no-store' : 'max-age=86400',
      },
    });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return new Response(null, { status: 404 });
    throw error;
  }
}

function findFile(pathname: string): string | undefined {
  const [, built] = builtFile.exec(pathname) ?? [];
  if (built) return path.join(applicationDirectory(), 'dist/renderer', built);
  const [, resource] = pdfResource.exec(pathname) ?? [];
  return resource && path.join(applicationDirectory(), 'node_modules/pdfjs-dist', resource);
}
