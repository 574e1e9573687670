import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Schemes } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';
import { getLocalFilePathFromUrl } from '#shared/messages/local-paths.ts';
import { isSecretFile } from './secret-files.ts';

/** What a page draws or plays. Texts go through the preview, which knows whose they are. */
const shownTypes = /^(?:image|audio|video)\/|^application\/pdf$/;

/** Lets pages show pictures and other media of this computer. Call it before the shell starts. */
export function registerLocalFileScheme(schemes: Pick<Schemes, 'register'>): Dispose {
  return schemes.register('local-file', async ({ url }) => {
    try {
      const scope = captureLocalIdentityScope();
      return await runWithChatIdentityScope(scope, () => serveLocalFile(url, isSecretFile));
    } catch (error) {
      return new Response(null, { status: errorCode(error) === 'ENOENT' ? 404 : 403 });
    }
  });
}

export async function serveLocalFile(
  url: string,
  isSecret: (file: string) => Promise<boolean>,
): Promise<Response> {
  const file = await realpath(getLocalFilePathFromUrl(url));
  // Its table is large, and this file is loaded with the start. Bundled, it has only the default export.
  const { default: mimeTypes } = await import('mime-types');
  const type = mimeTypes.lookup(file) || '';
  const facts = await stat(file);
  if (!facts.isFile() || !shownTypes.test(type) || (await isSecret(file))) {
    return new Response(null, { status: 403 });
  }
  return new Response(Readable.toWeb(createReadStream(file)) as ReadableStream, {
    headers: {
      'content-type': type,
      'content-length': String(facts.size),
      'cache-control': 'no-cache',
      'x-content-type-options': 'nosniff',
      // A vector image that is opened by itself could otherwise run scripts.
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    },
  });
}
