import type { CallToolResult } from '@modelcontextprotocol/server';
import { errorResult, textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { assertAwarenessRuntimeAllowed } from '../awareness-settings.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';

const maxSearchResults = 20;
const maxPageLength = 20_000;

const log = createCategoryLogger('MemoryTool');

export async function handleMemorySearch(input: Record<string, unknown>): Promise<CallToolResult> {
  assertAwarenessRuntimeAllowed();
  const query = readText(input.query);
  if (query === '') return failure({ error: 'Missing required parameter: query' });
  const { maxResults, minScore } = input;
  try {
    const found = await MemorySearchService.getInstance().search(query, {
      ...(typeof maxResults === 'number' && { maxResults: Math.min(maxResults, maxSearchResults) }),
      ...(typeof minScore === 'number' && { minScore }),
    });
    return success(found);
  } catch (error) {
    log.error('memory_search failed', { query, error: errorMessage(error) });
    return failure({ error: `Search failed: ${errorMessage(error)}`, results: [] });
  }
}

export async function readMemory(input: Record<string, unknown>): Promise<CallToolResult> {
  assertAwarenessRuntimeAllowed();
  const path = readText(input.path);
  if (path === '') return failure({ error: 'Missing required parameter: path' });
  const [from, lines] = [input.from, input.lines].map((value) =>
    typeof value === 'number' ? value : undefined,
  );
  try {
    const read = await MemorySearchService.getInstance().getFile(path, from, lines);
    if ('error' in read) return failure({ error: read.error });
    return success({ ...read, ...memoryReadPage(read.content, readText(input.cursor)) });
  } catch (error) {
    log.error('memory_get failed', { path, error: errorMessage(error) });
    return failure({ error: `Failed to read file: ${errorMessage(error)}` });
  }
}

/** Returns the page that begins at the cursor, and the next cursor if there is more. */
export function memoryReadPage(
  content: string,
  cursor: string,
): { content: string; cursor?: string } {
  const start = /^\d+$/.test(cursor) ? Number(cursor) : 0;
  const lastBreak = content.lastIndexOf('\n', start + maxPageLength - 1);
  const isLast = content.length - start <= maxPageLength;
  const end = isLast ? content.length : lastBreak > start ? lastBreak + 1 : start + maxPageLength;
  return { content: content.slice(start, end), ...(!isLast && { cursor: String(end) }) };
}

function readText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

function success(fields: object): CallToolResult {
  return textResult(JSON.stringify({ success: true, ...fields }));
}

function failure(fields: object): CallToolResult {
  return errorResult(JSON.stringify({ success: false, ...fields }));
}
