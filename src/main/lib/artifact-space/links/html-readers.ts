import { isRecord, parseJson } from '#shared/json.ts';

export const MAX_HTML_BYTES = 256 * 1024;

const namedEntities: Record<string, string> = { nbsp: ' ', amp: '&', quot: '"', lt: '<', gt: '>' };

/** Decodes entities in one pass, so that "&amp;lt;" stays "&lt;". */
export function decodeHtmlEntities(text: string): string {
  return text.replaceAll(
    /&(?:(nbsp|amp|quot|lt|gt)|#(\d+)|#x([\da-f]+));/gi,
    (entity, name?: string, decimal?: string, hex?: string) => {
      if (name) return namedEntities[name.toLowerCase()] ?? entity;
      const codePoint = decimal ? Number(decimal) : Number.parseInt(hex ?? '', 16);
      return codePoint > 0x10_ff_ff ? entity : String.fromCodePoint(codePoint);
    },
  );
}

/** Maps each lower-case key to the content of its first meta tag. */
export function parseMetaTagsToMap(html: string): Map<string, string> {
  const tags = new Map<string, string>();
  for (const attributes of readTags(html, 'meta')) {
    const [, named] =
      [...attributes].find(([name]) => ['property', 'name', 'itemprop'].includes(name)) ?? [];
    const key = named?.trim().toLowerCase();
    const content = attributes.get('content')?.trim();
    if (key && content && !tags.has(key)) tags.set(key, decodeHtmlEntities(content));
  }
  return tags;
}

/** Returns the addresses of the page's icons, the most suitable first. */
export function extractFaviconCandidates(html: string): string[] {
  return readTags(html, 'link')
    .map((attributes) => ({
      href: attributes.get('href')?.trim() ?? '',
      score: scoreIcon(attributes),
    }))
    .filter(({ href, score }) => href !== '' && score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ href }) => decodeHtmlEntities(href));
}

export function extractJsonLdImage(html: string): string | undefined {
  // Splitting first keeps the time linear for a page of unclosed tags.
  for (const piece of html
    .slice(0, MAX_HTML_BYTES)
    .split(/<script\b/i)
    .slice(1)) {
    const [, tag = '', body = ''] = /^([^>]*)>(.*?)<\/script/is.exec(piece) ?? [];
    const isJsonLd = parseHtmlAttributes(tag).get('type')?.toLowerCase() === 'application/ld+json';
    const image = isJsonLd ? findImage(parseJson(body.trim())) : undefined;
    if (image) return image;
  }
  return undefined;
}

function findImage(node: unknown, depth = 0): string | undefined {
  if (depth > 32) return undefined;
  if (Array.isArray(node)) return node.map((item) => findImage(item, depth + 1)).find(Boolean);
  if (!isRecord(node)) return undefined;
  const first: unknown = Array.isArray(node.image) ? node.image[0] : node.image;
  const url = isRecord(first) ? first.url : first;
  return (typeof url === 'string' && url.trim()) || findImage(node['@graph'], depth + 1);
}

function scoreIcon(attributes: Map<string, string>): number {
  const tokens = (attributes.get('rel') ?? '').toLowerCase().split(/\s+/);
  if (!tokens.some((token) => token.includes('icon'))) return 0;
  if (tokens.includes('mask-icon')) return 10;
  if (tokens.includes('apple-touch-icon')) return 30;
  if (tokens.includes('apple-touch-icon-precomposed')) return 25;
  if (!tokens.includes('icon')) return 20;
  const sizes = attributes.get('sizes')?.toLowerCase() ?? '';
  if (sizes.includes('32x32')) return 70;
  if (sizes.includes('16x16')) return 65;
  return sizes.includes('any') ? 60 : 55;
}

function readTags(html: string, name: string): Map<string, string>[] {
  const tags = html
    .slice(0, MAX_HTML_BYTES)
    .matchAll(new RegExp(`<${name}\\b((?:"[^"]*"|'[^']*'|[^<>"']){0,4096})>`, 'gi'));
  return Array.from(tags, ([, attributes = '']) => parseHtmlAttributes(attributes));
}

function parseHtmlAttributes(tag: string): Map<string, string> {
  const attributes = new Map<string, string>();
  for (const [, name = '', double, single, bare] of tag.matchAll(
    /([^\s=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|(\S+)))?/g,
  )) {
    const key = name.toLowerCase();
    if (!attributes.has(key))
      attributes.set(key, double ?? single ?? bare?.replace(/\/$/, '') ?? '');
  }
  return attributes;
}
