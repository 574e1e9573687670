import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import * as z from 'zod';
import type {
  BuiltinTool,
  HostToolCall,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { refuseToolCall } from './call-control.ts';
import type { CatalogEntry } from './tool-catalog.ts';

interface Deps {
  /** The tools that are not in the list of whoever asks; none when all are. */
  deferred: () => Promise<readonly CatalogEntry[]>;
  call: (
    toolName: string,
    input: Record<string, unknown>,
    call: HostToolCall,
  ) => Promise<CallToolResult>;
}

const maxNamesLength = 6000;
const truncationMarker = '…';

const listSchema = z.object({
  keyword: z.string().optional().describe('Only tools whose names hold it'),
  includeDescription: z.boolean().optional(),
});
const getSchema = z.object({ toolName: z.string() });
const callSchema = z.object({
  toolName: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
});

/**
 * With many connectors, their tools would fill the memory of a model before it has read a word. It gets their
 * names, looks up those that it needs, and calls them through the last of these.
 */
export function createLazyTools({ deferred, call }: Deps): BuiltinTool[] {
  const isVisible = async (): Promise<boolean> => (await deferred()).length > 0;
  const find = async (name: string): Promise<Tool | undefined> =>
    (await deferred()).find(({ adaptorToolName }) => adaptorToolName === name)?.tool;
  return [
    {
      name: 'nuvikwork_mcp_tool_list',
      async description() {
        const names = (await deferred()).map(({ adaptorToolName }) => adaptorToolName);
        return appendToolDescriptions('Lists more tools, those of the connected services.', names);
      },
      inputSchema: toInputSchema(listSchema),
      annotations: { readOnlyHint: true },
      isVisible,
      run: answerFor(listSchema, async ({ keyword = '', includeDescription }) => {
        const tools = (await deferred())
          .filter(({ adaptorToolName: name }) => name.toLowerCase().includes(keyword.toLowerCase()))
          .map(({ adaptorToolName: name, tool }) => ({
            name,
            ...(includeDescription && { description: tool.description }),
          }));
        return answer({ tools, total: tools.length });
      }),
    },
    {
      name: 'nuvikwork_mcp_tool_get',
      description: `Tells what one of those tools does and which arguments it takes. Read it before you call the tool with ${lazyCallToolName}.`,
      inputSchema: toInputSchema(getSchema),
      annotations: { readOnlyHint: true },
      isVisible,
      run: answerFor(getSchema, async ({ toolName }) => {
        const tool = await find(toolName);
        if (!tool) return refuseToolCall(`There is no tool "${toolName}".`);
        const { description, inputSchema } = tool;
        return answer({ name: toolName, description, inputSchema });
      }),
    },
    {
      name: lazyCallToolName,
      description: 'Calls one of those tools.',
      inputSchema: toInputSchema(callSchema),
      isVisible,
      run: answerFor(callSchema, async ({ toolName, arguments: input }, context) =>
        (await find(toolName))
          ? call(toolName, input, context)
          : refuseToolCall(`There is no tool "${toolName}".`),
      ),
    },
  ];
}

/** The text, and behind it as many of the lines as fit. */
export function appendToolDescriptions(text: string, lines: readonly string[]): string {
  const room = maxNamesLength - text.length;
  const fitting: string[] = [];
  let length = 0;
  for (const line of lines) {
    length += line.length + 1;
    if (length > room - truncationMarker.length - 1) break;
    fitting.push(line);
  }
  if (fitting.length === 0) return text;
  const rest = fitting.length < lines.length ? [truncationMarker] : [];
  return [text, ...fitting, ...rest].join('\n');
}

function answerFor<Input>(
  schema: z.ZodType<Input>,
  run: (input: Input, call: HostToolCall) => Promise<CallToolResult>,
): BuiltinTool['run'] {
  return async (input, call) => {
    const { data, error } = schema.safeParse(input);
    return error ? refuseToolCall(z.prettifyError(error)) : run(data, call);
  };
}

function toInputSchema(schema: z.ZodType): BuiltinTool['inputSchema'] {
  return z.toJSONSchema(schema, { io: 'input' }) as BuiltinTool['inputSchema'];
}

function answer(value: object): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }] };
}
