import * as z from 'zod';
import { getReaderPool } from '#platform/reader-process/reader-pool.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';
import type { AgentTransport } from '../options.ts';
import { type Tool, defineTool } from './tool.ts';

const timeout = 30_000;
const maxBytes = 5 * 1024 * 1024;

export function webFetchTool({ fetchPage }: Pick<AgentTransport, 'fetchPage'>): Tool {
  return defineTool({
    name: 'WebFetch',
    description: 'Reads a public web page or text file and returns its text.',
    input: z.object({ url: z.url({ protocol: /^https?$/ }) }),
    isParallel: true,
    guard: () => ({}),
    run: async ({ url }, call) => {
      const signal = AbortSignal.any([call.signal, AbortSignal.timeout(timeout)]);
      const response = await fetchWithinSite(fetchPage, new URL(url), signal);
      const type = response.headers.get('content-type') ?? '';
      if (!/^text\/|json|xml|javascript/.test(type)) {
        throw new Error(`The page is no text but ${type || 'of an unknown type'}`);
      }
      const text = await readText(response);
      const page = { url: response.url || url };
      const content = type.includes('html')
        ? await getReaderPool().read('pageText', Buffer.from(text), page, { signal })
        : text;
      if (!response.ok) throw new Error(`HTTP ${response.status}\n${content.slice(0, 2000)}`);
      return { content: content || 'The page has no text.' };
    },
  });
}

/** Follows redirects within the approved host. Another host needs a new call and a new approval. */
export function fetchWithinSite(
  fetch: typeof globalThis.fetch,
  start: URL,
  signal: AbortSignal,
): Promise<Response> {
  return followRedirects(start.href, async (address) => {
    if (new URL(address).host !== start.host) {
      throw new Error(`It has moved. Fetch ${address} instead`);
    }
    return fetch(address, { redirect: 'manual', signal });
  });
}

async function readText(response: Response): Promise<string> {
  const type = response.headers.get('content-type') ?? '';
  let decoder: TextDecoder | undefined;
  let text = '';
  let size = 0;
  for await (const chunk of response.body ?? []) {
    decoder ??= createDecoder(type, Buffer.from(chunk).toString('latin1', 0, 1024));
    text += decoder.decode(chunk, { stream: true });
    size += chunk.byteLength;
    if (size > maxBytes) return `${text}\n[The page goes on]`;
  }
  return text;
}

/** Many older pages name their encoding only in a "meta" tag. */
function createDecoder(type: string, start: string): TextDecoder {
  const inTag = type.includes('html') ? /<meta[^<>]+charset[^<>]*/i.exec(start)?.[0] : undefined;
  const charset = [type, inTag].map((text = '') => /charset=["']?([\w-]+)/i.exec(text)?.[1]);
  try {
    return new TextDecoder(charset.find(Boolean));
  } catch {
    return new TextDecoder();
  }
}
