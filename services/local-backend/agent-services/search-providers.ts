import * as z from 'zod';
import type { SearchFailure, SearchQuery, SearchServer } from '#shared/agent-services.ts';
import { parseJson } from '#shared/json.ts';

interface FoundPage {
  url: string;
  title?: string;
  snippet?: string;
  published_at?: string;
  site_name?: string;
}

export type SearchOutcome = { results: FoundPage[] } | { failure: SearchFailure };

interface ProviderRequest {
  url: URL;
  headers?: Record<string, string>;
  answerSchema: z.ZodType<FoundPage[]>;
}

const timeoutMs = 20_000;
const braveUrl = 'https://api.search.brave.com/res/v1/web/search';
const braveMaxCount = 20;
const braveFreshness = { day: 'pd', week: 'pw', month: 'pm' };
const failuresByStatus: Record<number, SearchFailure> = {
  401: 'refused',
  403: 'refused',
  // Brave answers a wrong key with this status.
  422: 'refused',
  429: 'limited',
};

const text = z.string().optional().catch(undefined);

const searxngAnswerSchema = z
  .object({
    results: z.array(z.object({ url: text, title: text, content: text, publishedDate: text })),
  })
  .transform(({ results }) =>
    results.flatMap(({ url, title, content, publishedDate }) =>
      url ? { url, title, snippet: content, published_at: publishedDate } : [],
    ),
  );

const bravePageSchema = z.object({
  url: z.string(),
  title: text,
  description: text,
  page_age: text,
  profile: z.object({ name: text }).optional(),
});

const braveAnswerSchema = z
  .object({
    type: z.literal('search'),
    web: z.object({ results: z.array(bravePageSchema) }).optional(),
  })
  .transform(({ web }) =>
    (web?.results ?? []).map(({ url, title, description, page_age, profile }) => ({
      url,
      title,
      snippet: description,
      published_at: page_age,
      site_name: profile?.name,
    })),
  );

/** Forwards a query to the user's search server. Never throws. */
export async function searchOn(
  server: SearchServer,
  query: SearchQuery,
  { fetch, signal }: { fetch: typeof globalThis.fetch; signal: AbortSignal },
): Promise<SearchOutcome> {
  const { url, headers, answerSchema } =
    server.provider === 'searxng' ? askSearxng(server.url, query) : askBrave(server, query);
  try {
    const response = await fetch(url, {
      headers: { accept: 'application/json', ...headers },
      // A redirect would carry the key to another server.
      redirect: headers ? 'error' : 'follow',
      signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
    });
    const body = await response.text();
    if (!response.ok) return { failure: failuresByStatus[response.status] ?? 'invalid' };
    const { data: results } = answerSchema.safeParse(parseJson(body));
    return results ? { results: results.slice(0, query.max_results) } : { failure: 'invalid' };
  } catch {
    return { failure: 'unreachable' };
  }
}

function askSearxng(address: string, { query, time_range }: SearchQuery): ProviderRequest {
  const url = new URL(address);
  url.pathname = url.pathname.replace(/(?:\/search)?(?<!\/)\/*$/, '/search');
  url.searchParams.set('q', query);
  url.searchParams.set('format', 'json');
  if (time_range) url.searchParams.set('time_range', time_range);
  return { url, answerSchema: searxngAnswerSchema };
}

function askBrave(
  server: Extract<SearchServer, { provider: 'brave' }>,
  { query, max_results, time_range }: SearchQuery,
): ProviderRequest {
  const url = new URL(server.url ?? braveUrl);
  url.searchParams.set('q', query);
  url.searchParams.set('count', String(Math.min(max_results, braveMaxCount)));
  url.searchParams.set('text_decorations', 'false');
  if (time_range) url.searchParams.set('freshness', braveFreshness[time_range]);
  const headers = { 'x-subscription-token': server.apiKey };
  return { url, headers, answerSchema: braveAnswerSchema };
}
