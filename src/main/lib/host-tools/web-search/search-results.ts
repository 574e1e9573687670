import * as z from 'zod';
import { shortenAtBreak } from './text-splitter.ts';

const maxBodyLength = 2000;
const text = z.string().min(1).optional().catch(undefined);

const entrySchema = z
  .object({
    url: z.string().min(1),
    title: text,
    content: text,
    snippet: text,
    mainBody: text,
    published_at: text,
    media: text,
    site_name: text,
    icon: text,
    logo: text,
    refer: text,
    score: z.number().optional().catch(undefined),
  })
  .transform(({ published_at, media, site_name, logo, ...entry }) => ({
    ...entry,
    title: entry.title ?? entry.url,
    publishedAt: published_at,
    siteName: media ?? site_name,
    icon: entry.icon ?? logo,
  }));

type SearchEntry = z.output<typeof entrySchema> & { rank: number };

export interface WebSearchResult {
  query: string;
  provider?: string;
  results: SearchEntry[];
}

/** Returns the first `max` entries that have a URL. */
export function normalizeResults(rawResults: unknown, max: number): SearchEntry[] {
  if (!Array.isArray(rawResults)) return [];
  return rawResults
    .flatMap((raw) => entrySchema.safeParse(raw).data ?? [])
    .slice(0, max)
    .map((entry, rank) => ({ ...entry, rank }));
}

export function formatWebSearchResult({ query, provider, results }: WebSearchResult): string {
  return [
    `Web search: ${query}`,
    provider && `Provider: ${provider}`,
    results.length === 0 && 'No results found.',
    ...results.map(formatEntry),
  ]
    .filter(Boolean)
    .join('\n\n');
}

function formatEntry(entry: SearchEntry, index: number): string {
  const { title, url, siteName, publishedAt, refer, snippet, content, mainBody } = entry;
  return [
    `## ${index + 1}. ${title}`,
    `URL: ${url}`,
    siteName && `Site: ${siteName}`,
    publishedAt && `Published: ${publishedAt}`,
    refer && `Reference: ${refer}`,
    formatBody('Snippet', snippet),
    formatBody('Content', content),
    formatBody('Main body', mainBody),
  ]
    .filter(Boolean)
    .join('\n');
}

function formatBody(label: string, body: string | undefined): string | undefined {
  return body && `${label}:\n${shortenAtBreak(body.trim(), maxBodyLength)}`;
}
