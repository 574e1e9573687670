import type { Client, Tool } from '@modelcontextprotocol/client';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { untilAborted } from '#shared/async/abort.ts';

type DirectoryClient = Pick<Client, 'getServerCapabilities' | 'request'>;

interface ReadOptions {
  signal?: AbortSignal;
  /** Milliseconds that a page may take. */
  timeout?: number;
}

const maxPages = 1000;

/** Two reads of one server at the same time could mix up its pages. */
const reads = new KeyedMutex<DirectoryClient>();

/** All tools of a server, page by page, as it has them now. A server without tools is not asked. */
export function readMcpToolDirectory(
  client: DirectoryClient,
  options: ReadOptions = {},
): Promise<{ tools: Tool[]; pageCount: number }> {
  const { signal } = options;
  return untilAborted(
    reads.run(client, () => readDirectoryPages(client, options)),
    signal,
  );
}

async function readDirectoryPages(client: DirectoryClient, { signal, timeout }: ReadOptions) {
  signal?.throwIfAborted();
  const tools: Tool[] = [];
  const seen = new Set<string>();
  let pageCount = 0;
  if (!client.getServerCapabilities()?.tools) return { tools, pageCount };
  let cursor: string | undefined;
  do {
    const params = cursor === undefined ? {} : { cursor };
    const page = await client.request({ method: 'tools/list', params }, { signal, timeout });
    signal?.throwIfAborted();
    pageCount += 1;
    tools.push(...page.tools);
    cursor = page.nextCursor;
    if (cursor !== undefined && seen.has(cursor)) {
      throw new Error('MCP tools/list returned a repeated cursor');
    }
    if (pageCount === maxPages) throw new Error('MCP tools/list does not end');
    seen.add(cursor ?? '');
  } while (cursor !== undefined);
  return { tools, pageCount };
}
