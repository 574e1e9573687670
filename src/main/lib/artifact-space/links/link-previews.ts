import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import {
  extractFaviconCandidates,
  extractJsonLdImage,
  MAX_HTML_BYTES,
  parseMetaTagsToMap,
} from './html-readers.ts';
import { fetchPublic, isSafeHttpUrlForFetch, readLimitedText } from './safe-fetch.ts';

const FAVICON_FETCH_TIMEOUT_MS = 4000;
const FAVICON_CACHE_TTL_MS = 60 * 60_000;
const pageTimeoutMs = 8000;
const maxCachedFavicons = 500;
const acceptedImages = 'image/avif,image/webp,image/svg+xml,image/png,image/*,*/*;q=0.8';

export const faviconServiceSetting = defineSetting({
  key: 'faviconServiceOrigin',
  schema: z.url(),
  default: 'https://www.google.com',
  scope: 'device',
});

interface Deps {
  fetch: NetworkFetch;
  getFaviconService: () => string;
}

/** Describes public web pages by their title, picture and icon. No method throws. */
export class LinkPreviews {
  readonly #deps: Deps;
  readonly #favicons = new Map<string, { iconUrl: string | null; at: number }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getPreview(url: string) {
    const page = await this.#readHead(url).catch(() => undefined);
    if (!page) return null;
    const meta = parseMetaTagsToMap(page.html);
    const resolve = (href: string | undefined): string[] =>
      href && URL.canParse(href, page.url) ? [new URL(href, page.url).href] : [];
    let iconUrl: string | null = null;
    for (const candidate of [
      ...extractFaviconCandidates(page.html).slice(0, 3),
      '/favicon.ico',
    ].flatMap(resolve)) {
      iconUrl ??= await this.verifyFaviconUrl(candidate);
    }
    return {
      title: meta.get('og:title') ?? meta.get('twitter:title'),
      description: meta.get('og:description') ?? meta.get('description'),
      imageUrl: resolve(meta.get('og:image') ?? extractJsonLdImage(page.html)).find(
        isSafeHttpUrlForFetch,
      ),
      iconUrl: iconUrl ?? (await this.fetchGoogleFaviconUrl(page.url)).iconUrl,
    };
  }

  /** Returns the final address of an icon, or null if it is not a public picture. Its body is not read. */
  async verifyFaviconUrl(url: string): Promise<string | null> {
    try {
      const found = await fetchPublic(
        this.#deps.fetch,
        url,
        acceptedImages,
        AbortSignal.timeout(FAVICON_FETCH_TIMEOUT_MS),
      );
      await found?.response.body?.cancel();
      return found && hasLikelyImageType(found.response, found.url) ? found.url : null;
    } catch {
      return null;
    }
  }

  /** Asks the public favicon service. Its answer is cached for each host, even if it has no icon. */
  async fetchGoogleFaviconUrl(pageUrl: string): Promise<{ iconUrl: string | null }> {
    if (!isSafeHttpUrlForFetch(pageUrl)) return { iconUrl: null };
    const { hostname } = new URL(pageUrl.trim());
    const cached = this.#favicons.get(hostname);
    if (cached && Date.now() - cached.at < FAVICON_CACHE_TTL_MS) return { iconUrl: cached.iconUrl };
    const address = new URL(
      `/s2/favicons?domain=${encodeURIComponent(hostname)}&sz=32`,
      this.#deps.getFaviconService(),
    );
    const iconUrl = await this.verifyFaviconUrl(address.href);
    if (this.#favicons.size >= maxCachedFavicons) this.#favicons.clear();
    this.#favicons.set(hostname, { iconUrl, at: Date.now() });
    return { iconUrl };
  }

  async #readHead(url: string) {
    const page = await fetchPublic(
      this.#deps.fetch,
      url,
      'text/html',
      AbortSignal.timeout(pageTimeoutMs),
    );
    return page && { url: page.url, html: await readLimitedText(page.response, MAX_HTML_BYTES) };
  }
}

function hasLikelyImageType({ headers }: Response, url: string): boolean {
  const type = headers.get('content-type')?.toLowerCase() ?? '';
  if (type.startsWith('image/')) return true;
  return (
    !type.startsWith('text/html') &&
    /\.(?:ico|png|svg|gif|jpe?g|webp)$/i.test(new URL(url).pathname)
  );
}
