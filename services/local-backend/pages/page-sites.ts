import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { contentType } from 'mime-types';
import * as z from 'zod';
import { translate } from '#shared/locale/translate.ts';
import { accessModeOf } from '#shared/pages/access.ts';
import { type Call, languageOf, type Reply } from '../core/call.ts';
import type { TokenSigner } from '../sign-in/token-signer.ts';
import type { PageStore, StoredPage } from './page-store.ts';

const hostSuffix = '.localhost';
const passName = 'page_pass';
const passSeconds = 12 * 60 * 60;
const passSchema = z.object({ aud: z.literal('page'), domain: z.string(), exp: z.number() });

/** Serves each page's files on an origin of its own, which browsers resolve to this computer. */
export class PageSites {
  readonly #store: PageStore;
  readonly #signer: TokenSigner;

  constructor(deps: { store: PageStore; signer: TokenSigner }) {
    this.#store = deps.store;
    this.#signer = deps.signer;
  }

  /** Returns whether the address belongs to a page. No other route may answer there. */
  owns({ hostname }: URL): boolean {
    return hostname.endsWith(hostSuffix);
  }

  addressOf(page: StoredPage, { response }: Call): string {
    return this.addressAt(response.socket?.localPort, page);
  }

  addressAt(port: number | undefined, { domain }: StoredPage): string {
    return `http://${domain}${hostSuffix}:${port}/`;
  }

  /** Returns an address that opens the page for its owner even if it is restricted. */
  ownerAddressOf(page: StoredPage, call: Call): string {
    if (isPublic(page)) return this.addressOf(page, call);
    const exp = Math.floor(Date.now() / 1000) + passSeconds;
    const pass = this.#signer.sign({ aud: 'page', domain: page.domain, exp });
    return `${this.addressOf(page, call)}?${passName}=${pass}`;
  }

  async serve(call: Call): Promise<Reply | undefined> {
    const { url, headers, response } = call;
    if (!['GET', 'HEAD'].includes(response.req.method ?? '')) return { status: 405 };
    const page = this.#store.find(url.hostname.slice(0, -hostSuffix.length));
    if (!page) return refuse(call, 404, 'pages.site.notFound');
    const given = url.searchParams.get(passName) ?? '';
    if (this.#admits(page, given)) {
      // The redirect removes the pass from the address, which the owner may copy.
      const cookie = `${passName}=${given}; Path=/; Max-Age=${passSeconds}; HttpOnly; SameSite=Lax`;
      return { status: 303, headers: { location: '/', 'set-cookie': cookie } };
    }
    const stored = new RegExp(`(?:^|; )${passName}=([^;]+)`).exec(headers.cookie ?? '')?.[1];
    if (!isPublic(page) && !this.#admits(page, stored ?? '')) {
      return refuse(call, 403, 'pages.site.restricted');
    }
    return this.#sendFile(page, call);
  }

  async #sendFile(page: StoredPage, call: Call): Promise<Reply | undefined> {
    const asked = decodePath(call.url.pathname);
    const name = (asked.endsWith('/') ? `${asked}index.html` : asked).slice(1);
    const file = this.#store.locate(page, name);
    if (!file) {
      if (!this.#store.locate(page, `${name}/index.html`)) {
        return refuse(call, 404, 'pages.site.notFound');
      }
      return { status: 302, headers: { location: `${call.url.origin}${call.url.pathname}/` } };
    }
    const content = await readFile(file);
    call.response.writeHead(200, {
      'content-type': contentType(path.extname(name)) || 'application/octet-stream',
      'content-length': content.length,
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
      'cross-origin-resource-policy': 'same-origin',
    });
    return void call.response.end(content);
  }

  #admits({ domain }: StoredPage, pass: string): boolean {
    const { data } = passSchema.safeParse(this.#signer.read(pass));
    return data?.domain === domain && data.exp * 1000 > Date.now();
  }
}

function isPublic({ sso }: StoredPage): boolean {
  return accessModeOf(sso) === 'anyone';
}

/** Returns a path that names no file if the encoding is malformed. */
function decodePath(pathname: string): string {
  try {
    return decodeURIComponent(pathname);
  } catch {
    return '';
  }
}

function refuse(call: Call, status: number, text: `pages.site.${'notFound' | 'restricted'}`) {
  const headers = { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' };
  return { status, headers, body: translate(languageOf(call), text) };
}
