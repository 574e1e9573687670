import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { noSubject, type ToolDescription } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { toInputSchema } from '#main/lib/host-tools/registry/tool-results.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import type { McpToolDiscoveryBudget } from '#shared/mcp/discovery-budget.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { completeName, describeUnknown } from '#shared/mcp/similar-names.ts';
import { refuseToolCall } from './call-control.ts';
import { finalizeLazyMcpBatch } from './discovery-limits.ts';
import { LazyMcpSearchError, type SearchedCatalog, searchPage } from './paged-search.ts';
import { searchTools } from './tool-search.ts';

type LookupHandler = (
  input: Record<string, unknown>,
  catalog: SearchedCatalog,
  budget: McpToolDiscoveryBudget | undefined,
) => CallToolResult;

const listToolName = 'nuvikwork_mcp_tool_list';
const searchToolName = 'nuvikwork_mcp_tool_search';
const getToolName = 'nuvikwork_mcp_tool_get';

const listSchema = z.object({
  keyword: z
    .string()
    .optional()
    .describe('Words to look for in the names and descriptions, such as "send mail"'),
  includeDescription: z.boolean().optional(),
});
const searchSchema = z.object({
  query: z.string().describe('Words for the task, such as "send mail"'),
  limit: z.int().optional(),
  cursor: z.string().optional().describe('The nextCursor of the previous page'),
});
const getSchema = z
  .object({
    toolName: z.string().optional(),
    toolNames: z.array(z.string()).max(20).optional().describe('Reads several tools at once'),
  })
  .refine(({ toolName, toolNames }) => toolName ?? toolNames, 'Give "toolName" or "toolNames"');
const callSchema = z.object({
  toolName: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
});

const findTools = { title: 'findTools', icon: 'plug' } as const;

/** Says how to show the calls of the lazy tools. A call of another tool is shown as what it calls. */
export const lazyToolDescriptions = lookupTable<ToolDescription>({
  [listToolName]: { ...findTools, subject: ({ keyword }) => keyword },
  [searchToolName]: { ...findTools, subject: ({ query }) => query },
  [getToolName]: { ...findTools, subject: ({ toolName }) => toolName },
  [lazyCallToolName]: { ...findTools, subject: noSubject },
});

/**
 * Returns the tools through which a model finds, reads and calls the deferred connector tools. `applications`
 * describes what can be reached through them.
 */
export function describeLazyTools(applications = ''): Tool[] {
  // A message names the services. Here, each new one would invalidate the server's prompt cache.
  return [
    {
      name: listToolName,
      description: `Lists the names of all connector tools, for an overview. For a task, use ${searchToolName}.${applications}`,
      inputSchema: toInputSchema(listSchema),
      annotations: { readOnlyHint: true },
    },
    {
      name: searchToolName,
      description:
        'Finds the connector tools for a task, with their descriptions. The status says if nothing fits ("no_match"), ' +
        'or if the fitting connector is still starting ("not_ready") or not connected ("unavailable").',
      inputSchema: toInputSchema(searchSchema),
      annotations: { readOnlyHint: true },
    },
    {
      name: getToolName,
      description: `Returns the description and arguments of a connector tool. Read them before you call it with ${lazyCallToolName}.`,
      inputSchema: toInputSchema(getSchema),
      annotations: { readOnlyHint: true },
    },
    {
      name: lazyCallToolName,
      description: `Calls a connector tool that you have found with ${searchToolName}.`,
      inputSchema: toInputSchema(callSchema),
    },
  ];
}

/** Returns the handler of the list, search or get tool. They only read the catalogue, so they need no authorisation. */
export function findLookupHandler(name: string): LookupHandler | undefined {
  if (name === listToolName) return handleLazyMcpList;
  if (name === searchToolName) return handleLazyMcpSearch;
  return name === getToolName ? handleLazyMcpGet : undefined;
}

const handleLazyMcpList: LookupHandler = (input, { entries }) => {
  const { data, error } = listSchema.safeParse(input);
  if (error) return refuseToolCall(z.prettifyError(error));
  const tools = searchTools(entries, data.keyword ?? '').map(({ adaptorToolName, tool }) => ({
    name: adaptorToolName,
    ...(data.includeDescription && { description: tool.description }),
  }));
  return toJsonResult({ tools, total: tools.length });
};

const handleLazyMcpSearch: LookupHandler = (input, catalog, budget) => {
  try {
    return toJsonResult(searchPage(input, catalog, budget));
  } catch (error) {
    if (error instanceof LazyMcpSearchError) return refuseToolCall(error.code);
    throw error;
  }
};

const handleLazyMcpGet: LookupHandler = (input, { entries }) => {
  const { data, error } = getSchema.safeParse(input);
  if (error) return refuseToolCall(z.prettifyError(error));
  const names = entries.map(({ adaptorToolName }) => adaptorToolName);
  const findDetails = (name: string) => {
    const tool = entries[names.indexOf(completeName(name, names))]?.tool;
    return tool && { description: tool.description, inputSchema: tool.inputSchema };
  };
  const { toolName: name = '', toolNames = [] } = data;
  if (toolNames.length > 0) {
    const batch = [...new Set([name, ...toolNames].filter(Boolean))].map((toolName) => {
      const details = findDetails(toolName);
      return { toolName, status: details ? 'ok' : 'not_found', ...details };
    });
    return finalizeLazyMcpBatch(batch);
  }
  const details = findDetails(name);
  return details
    ? toJsonResult({ name, ...details })
    : refuseToolCall(describeUnknown('tool', name, names));
};

function toJsonResult(value: object): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }] };
}
