import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import type { Dispose } from '#shared/async/disposable.ts';
import { appError, RPC_INVALID_PARAMS, RpcError } from '#shared/embedded-apps/errors.ts';
import { copyJson, hasOnlyKeys, measureJson } from '#shared/embedded-apps/json-data.ts';
import { isRecord } from '#shared/json.ts';
import { checkRequestResult } from '../connection/method-schemas.ts';
import { createToolSchemaValidator, toStandardSchema } from './schema-validators.ts';

export type ToolConfig = Partial<
  Pick<
    Tool,
    'title' | 'description' | 'inputSchema' | 'outputSchema' | 'annotations' | 'icons' | '_meta'
  >
>;

/** Gets the checked arguments. It may return a text or any JSON value in place of a whole result. */
export type ToolHandler = (
  input: Record<string, unknown>,
  options: { signal: AbortSignal },
) => unknown;

export interface PageTool {
  readonly definition: Tool;
  readonly handler: ToolHandler;
}

const configKeys = [
  'title',
  'description',
  'inputSchema',
  'outputSchema',
  'annotations',
  'icons',
  '_meta',
];

/** Returns the checked tool. Throws a `ConfigurationError` if the agent could not use it. */
export function defineTool(name: unknown, config: unknown, handler: unknown): PageTool {
  if (typeof name !== 'string' || name === '' || typeof handler !== 'function') {
    throw appError('ConfigurationError', 'Expected a tool name and handler');
  }
  if (!isRecord(config) || measureJson(config) === undefined || !hasOnlyKeys(config, configKeys)) {
    throw appError('ConfigurationError', 'Expected a tool configuration');
  }
  const definition = { name, inputSchema: { type: 'object' }, ...copyJson(config) } as Tool;
  if (!checkRequestResult('tools/list', { tools: [definition] }).valid) {
    throw appError('ConfigurationError', 'Invalid tool definition');
  }
  return { definition, handler: handler as ToolHandler };
}

interface InstalledTool extends PageTool {
  readonly input: ReturnType<typeof toStandardSchema>;
  readonly output: ReturnType<typeof toStandardSchema> | undefined;
}

/** The tools of one connection. */
export class PageTools {
  readonly #tools = new Map<string, InstalledTool>();
  readonly #onChanged: () => void;

  constructor(onChanged: () => void) {
    this.#onChanged = onChanged;
  }

  install(tool: PageTool): Dispose {
    const { name, inputSchema, outputSchema } = tool.definition;
    const load = createToolSchemaValidator;
    const installed: InstalledTool = {
      ...tool,
      input: toStandardSchema(inputSchema, load),
      output: outputSchema && toStandardSchema(outputSchema, load),
    };
    this.#tools.set(name, installed);
    this.#onChanged();
    return () => {
      if (this.#tools.get(name) !== installed) return;
      this.#tools.delete(name);
      this.#onChanged();
    };
  }

  list(): { tools: Tool[] } {
    return { tools: Array.from(this.#tools.values(), ({ definition }) => definition) };
  }

  /** Runs a tool. A failure of its handler is part of the result, so that the agent can read it. */
  async call(
    { name, arguments: input = {} }: { name: string; arguments?: Record<string, unknown> },
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    const tool = this.#tools.get(name);
    if (!tool) throw new RpcError(RPC_INVALID_PARAMS, 'Unknown tool');
    const checked = await tool.input['~standard'].validate(input);
    if (checked.issues) throw new RpcError(RPC_INVALID_PARAMS, checked.issues[0]!.message);
    try {
      const result = toResult(await tool.handler(input, { signal }));
      if (!tool.output || result.isError) return result;
      const output = await tool.output['~standard'].validate(result.structuredContent);
      if (output.issues) throw new Error(output.issues[0]!.message);
      return result;
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error);
      return { content: [{ type: 'text', text }], isError: true };
    }
  }
}

function toResult(value: unknown): CallToolResult {
  if (isRecord(value) && Array.isArray(value.content)) return value as CallToolResult;
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
  const structured = isRecord(value) && { structuredContent: value };
  return { content: [{ type: 'text', text }], ...structured };
}
