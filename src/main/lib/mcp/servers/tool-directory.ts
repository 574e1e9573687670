import type { Client, Tool } from '@modelcontextprotocol/client';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type DirectoryClient = Pick<Client, 'getServerCapabilities' | 'request'>;

interface ReadOptions {
  signal?: AbortSignal;
  /** The time-out of each page, in milliseconds. */
  timeout?: number;
  log?: CategoryLogger;
}

const maxPages = 1000;
/** Each search reads the whole list, in characters of JSON. Ten thousand tools have about three million. */
const maxListLength = 5_000_000;

/** Reads of one server are serialised so that their cursors do not interleave. */
const reads = new KeyedMutex<DirectoryClient>();

/**
 * Reads all pages of a server's tool list. A server that declares no tools capability is not asked. Use this in place of
 * `Client.listTools`, after which the client checks each result against patterns of the server, which may take years.
 */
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

async function readDirectoryPages(client: DirectoryClient, { signal, timeout, log }: ReadOptions) {
  signal?.throwIfAborted();
  const tools: Tool[] = [];
  const seen = new Set<string>();
  let pageCount = 0;
  let listLength = 0;
  const capabilities = client.getServerCapabilities();
  if (capabilities && !capabilities.tools) {
    log?.debug('Skipping MCP tool discovery because server did not declare tools capability');
    return { tools, pageCount };
  }
  let cursor: string | undefined;
  do {
    const params = cursor === undefined ? {} : { cursor };
    const page = await client.request({ method: 'tools/list', params }, { signal, timeout });
    signal?.throwIfAborted();
    pageCount += 1;
    listLength += JSON.stringify(page.tools).length;
    if (listLength > maxListLength) throw new Error('MCP tools/list is too long');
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
