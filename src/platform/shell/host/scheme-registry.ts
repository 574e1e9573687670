import { createHmac } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { withHarmlessVector } from '#platform/reader-process/shown-pictures.ts';
import type { PrivilegedScheme, Schemes } from '../api.ts';
import { createSchemeAddresses } from '../page/scheme-addresses.ts';
import type { Site } from './server.ts';

type Handle = (request: Request) => Promise<Response>;

interface Deps {
  /** Returns a secret that survives restarts, so that the schemes keep their origins and their storage. */
  secret: () => string;
  /** Returns the origin of the application's pages. */
  origin: () => string;
}

/** Serves the application's own schemes under secret host names that only its pages know. */
export class SchemeRegistry implements Schemes {
  readonly #deps: Deps;
  readonly #handles = new Map<string, Handle>();
  #declared: readonly PrivilegedScheme[] | undefined;
  /** Maps each scheme to the secret part of its host names. */
  readonly keys: Record<string, string> = {};

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  declare(schemes: readonly PrivilegedScheme[]): void {
    this.#declared ??= schemes;
  }

  register(scheme: string, handle: Handle): Dispose {
    if (!/^[a-z][a-z0-9-]*$/.test(scheme) || this.#handles.has(scheme)) {
      throw new CodedError('SCHEME_REFUSED', { details: { kind: 'shell', scheme } });
    }
    this.#handles.set(scheme, handle);
    const hash = createHmac('sha256', this.#deps.secret()).update(scheme).digest('hex');
    // A name in a host has at most 63 characters.
    this.keys[scheme] = hash.slice(0, 16);
    return () => void this.#handles.delete(scheme);
  }

  toPageAddress(address: string): string {
    return this.#addresses().toPageAddress(address);
  }

  toLogicalAddress(url: string): string {
    return this.#addresses().toLogicalAddress(url);
  }

  findSite(host: string): Site | undefined {
    const address = this.toLogicalAddress(`http://${host}`);
    const [scheme = ''] = address.split(':');
    const handle = this.#handles.get(scheme);
    if (!handle) return undefined;
    return {
      respond: (request, response) => this.#respond(request, response, { address, handle }),
    };
  }

  #addresses() {
    return createSchemeAddresses(this.keys, /:\d+$/.exec(this.#deps.origin())?.[0] ?? '');
  }

  async #respond(
    request: IncomingMessage,
    response: ServerResponse,
    { address, handle }: { address: string; handle: Handle },
  ): Promise<void> {
    const hasBody = request.method !== 'GET' && request.method !== 'HEAD';
    const answer = await handle(
      new Request(address + request.url, {
        method: request.method,
        headers: Object.entries(request.headers) as [string, string][],
        body: hasBody ? (Readable.toWeb(request) as BodyInit) : undefined,
        duplex: 'half',
      } as RequestInit),
    );
    const reply = isForeignPicture(request) ? await withHarmlessVector(answer) : answer;
    const headers = new Headers(reply.headers);
    // The page that encloses this one.
    const enclosing = this.toPageAddress(address.replace('://', '://frame.'));
    const ancestors = `'self' ${enclosing} ${this.#deps.origin()}`;
    headers.append('content-security-policy', `frame-ancestors ${ancestors}`);
    headers.set('x-content-type-options', 'nosniff');
    headers.set('referrer-policy', 'no-referrer');
    const declared = this.#declared?.find(({ scheme }) => address.startsWith(`${scheme}:`));
    if (declared?.privileges.corsEnabled) {
      headers.set('access-control-allow-origin', this.#deps.origin());
    }
    response.writeHead(reply.status, Object.fromEntries(headers));
    if (!reply.body) {
      response.end();
      return;
    }
    try {
      await pipeline(Readable.fromWeb(reply.body as ReadableStream), response);
    } catch (error) {
      // A premature close is normal: the page navigated away, or a media player seeked.
      if (errorCode(error) !== 'ERR_STREAM_PREMATURE_CLOSE') throw error;
    }
  }
}

/** Returns whether a page of another site will draw the answer. Only the documents of a scheme draw its own SVG files. */
function isForeignPicture({ headers }: IncomingMessage): boolean {
  const { 'sec-fetch-dest': use = 'image', 'sec-fetch-site': site = 'cross-site' } = headers;
  return use === 'image' && site === 'cross-site';
}
