import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { errorCode } from '#shared/errors.ts';
import { appOrigin } from '../browser/flags.ts';

const types: Record<string, string> = {
  // The scripts of the audio worker and of the capture worklet have no extension.
  '': 'text/javascript; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
};
const compressible = /^(text|application\/json|image\/svg)/;

/** Serves the built pages and injects the bridge script ahead of their own scripts. */
export class PageFiles {
  readonly #root: string;
  readonly #policy: string | undefined;
  readonly #scriptTag: string;
  readonly #compressed = new Map<string, Promise<Buffer>>();

  constructor(parts: { root: string; policy: string | undefined; scriptTag: string }) {
    this.#root = path.resolve(parts.root);
    this.#policy = parts.policy;
    this.#scriptTag = parts.scriptTag;
  }

  async respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const pathname = readPath(request);
    const file = path.join(this.#root, pathname ?? '');
    const facts = file.startsWith(this.#root + path.sep) ? await findFile(file) : undefined;
    if (!pathname || !facts) {
      response.writeHead(404).end();
      return;
    }
    const type = types[path.extname(file)] ?? 'application/octet-stream';
    response.setHeader('content-type', type);
    if (file.endsWith('.html')) {
      response.setHeader('cache-control', 'no-store');
      // A browser that finds a policy in the markup loads none of the page's files ahead.
      if (this.#policy) response.appendHeader('content-security-policy', this.#policy);
      response.end(this.#addScript(await readFile(file, 'utf8')));
      return;
    }
    const version = `"${facts.mtimeMs.toString(36)}-${facts.size.toString(36)}"`;
    response.setHeader('etag', version);
    // Assets have content hashes in their names, so they can be cached for ever.
    const isLasting = pathname.startsWith('/assets/');
    response.setHeader('cache-control', isLasting ? 'max-age=31536000, immutable' : 'no-cache');
    if (request.headers['if-none-match'] === version) {
      response.writeHead(304).end();
      return;
    }
    const takesGzip = /\bgzip\b/.test(String(request.headers['accept-encoding']));
    if (!takesGzip || !compressible.test(type)) {
      response.end(await readFile(file));
      return;
    }
    response.setHeader('content-encoding', 'gzip');
    response.end(await this.#compress(file, version));
  }

  #addScript(html: string): string {
    return html.replace(/<head[^<>]*>|$/i, (head) => head + this.#scriptTag);
  }

  #compress(file: string, version: string): Promise<Buffer> {
    const key = file + version;
    let compressed = this.#compressed.get(key);
    if (!compressed) {
      compressed = readFile(file).then((data) => promisify(gzip)(data, { level: 4 }));
      this.#compressed.set(key, compressed);
    }
    return compressed;
  }
}

/** Returns the decoded path without its query, or undefined if it is malformed. */
function readPath(request: IncomingMessage): string | undefined {
  try {
    return decodeURIComponent(new URL(request.url ?? '', appOrigin).pathname);
  } catch {
    return undefined;
  }
}

async function findFile(file: string): Promise<{ size: number; mtimeMs: number } | undefined> {
  try {
    const facts = await stat(file);
    return facts.isFile() ? facts : undefined;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'ERR_INVALID_ARG_VALUE'].includes(errorCode(error) ?? ''))
      return undefined;
    throw error;
  }
}
