import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { searchTimeRangeSchema } from '#shared/agent-services.ts';
import { errorMessage } from '#shared/errors.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';
import { formatWebSearchResult, type WebSearchResult } from './search-results.ts';

export const webSearchToolName = 'nuvikwork_web_search';

export interface SearchRequest {
  query: string;
  maxResults: number;
  timeRange?: z.infer<typeof searchTimeRangeSchema>;
}

export interface SearchContext {
  sessionId: string;
  runtimeScopeId: string;
  signal: AbortSignal;
  invocation: { turnId: string };
}

interface Deps {
  isEnabled: () => Promise<boolean>;
  search: (request: SearchRequest, context: SearchContext) => Promise<WebSearchResult>;
}

const inputSchema = z.object({
  query: z
    .string('query must be a string')
    .min(1)
    .describe(
      'One focused search query. Keep it within 70 characters; longer queries are truncated to the first 70 characters before searching.',
    ),
  max_results: z
    .int('max_results must be a number')
    .min(1, 'max_results must be at least 1')
    .max(50, 'max_results must be at most 50')
    .default(5)
    .describe('Maximum number of results to return.'),
  time_range: z
    .enum(searchTimeRangeSchema.options, 'time_range must be one of: day, week, month')
    .optional()
    .describe('Optional recency filter.'),
});

export function buildWebSearchToolDefinitions(deps: Deps): BuiltinTool[] {
  return [
    defineBuiltinTool({
      name: webSearchToolName,
      title: 'searchWeb',
      icon: 'search',
      subject: ({ query }) => query,
      link: 'sources',
      audience: everybody,
      needsApproval: false,
      description:
        'Search the web through the NuvikWork managed search service. Returns structured titles, URLs, source text, dates, and ranks. Use one focused topic per call and preserve returned URLs exactly.',
      input: inputSchema,
      isVisible: deps.isEnabled,
      run: (input, call) => handleWebSearch(input, call, deps),
    }),
  ];
}

/** Never throws. The sources in `structuredContent` are for the conversation view. */
async function handleWebSearch(
  { query, max_results: maxResults, time_range: timeRange }: z.infer<typeof inputSchema>,
  { sessionId, subChatId, turnId, signal }: HostToolCall,
  { isEnabled, search }: Deps,
): Promise<CallToolResult> {
  try {
    if (!(await isEnabled())) return errorResult('This task may not search the web.');
    const result = await search(
      { query, maxResults, timeRange },
      {
        sessionId: sessionId ?? subChatId,
        runtimeScopeId: subChatId,
        signal,
        invocation: { turnId },
      },
    );
    const results = result.results.map(({ title, url, siteName, publishedAt, rank }) => ({
      title,
      url,
      siteName,
      publishedAt,
      rank,
    }));
    return {
      ...textResult(formatWebSearchResult(result)),
      structuredContent: { ...result, results },
    };
  } catch (error) {
    return errorResult(`Web search failed: ${errorMessage(error)}`);
  }
}
