import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { refuseToolCall } from './call-control.ts';
import { appendToolDescriptions } from './model-texts.ts';
import type { CatalogEntry } from './tool-catalog.ts';
import { searchTools } from './tool-search.ts';

type LookupHandler = (
  input: Record<string, unknown>,
  entries: readonly CatalogEntry[],
) => CallToolResult;

const listToolName = 'nuvikwork_mcp_tool_list';
const getToolName = 'nuvikwork_mcp_tool_get';

const listSchema = z.object({
  keyword: z
    .string()
    .optional()
    .describe('Words to look for in the names and descriptions, such as "send mail"'),
  includeDescription: z.boolean().optional(),
});
const getSchema = z.object({ toolName: z.string() });
const callSchema = z.object({
  toolName: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
});

/** Returns the three tools through which a model finds, reads and calls the deferred connector tools. */
export function describeLazyTools(deferred: readonly CatalogEntry[]): Tool[] {
  const names = deferred.map(({ adaptorToolName }) => adaptorToolName);
  return [
    {
      name: listToolName,
      description: appendToolDescriptions('Searches the tools of the connected services.', names),
      inputSchema: toInputSchema(listSchema),
      annotations: { readOnlyHint: true },
    },
    {
      name: getToolName,
      description: `Returns the description and arguments of a connector tool. Read it before you call the tool with ${lazyCallToolName}.`,
      inputSchema: toInputSchema(getSchema),
      annotations: { readOnlyHint: true },
    },
    {
      name: lazyCallToolName,
      description: `Calls a connector tool that you have found with ${listToolName}.`,
      inputSchema: toInputSchema(callSchema),
    },
  ];
}

/** Returns the handler of the list or get tool. They only read the catalogue, so they need no authorisation. */
export function findLookupHandler(name: string): LookupHandler | undefined {
  if (name === listToolName) return handleLazyMcpList;
  return name === getToolName ? handleLazyMcpGet : undefined;
}

const handleLazyMcpList: LookupHandler = (input, entries) => {
  const { data, error } = listSchema.safeParse(input);
  if (error) return refuseToolCall(z.prettifyError(error));
  const tools = searchTools(entries, data.keyword ?? '').map(({ adaptorToolName, tool }) => ({
    name: adaptorToolName,
    ...(data.includeDescription && { description: tool.description }),
  }));
  return toJsonResult({ tools, total: tools.length });
};

const handleLazyMcpGet: LookupHandler = (input, entries) => {
  const { data, error } = getSchema.safeParse(input);
  if (error) return refuseToolCall(z.prettifyError(error));
  const { toolName: name } = data;
  const tool = entries.find(({ adaptorToolName }) => adaptorToolName === name)?.tool;
  if (!tool) return refuseToolCall(`There is no tool "${name}".`);
  return toJsonResult({ name, description: tool.description, inputSchema: tool.inputSchema });
};

function toInputSchema(schema: z.ZodType): Tool['inputSchema'] {
  return z.toJSONSchema(schema, { io: 'input' }) as Tool['inputSchema'];
}

function toJsonResult(value: object): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }] };
}
