import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';

/** For whom tools are listed or called. */
export interface ToolCaller {
  chatId: string;
  subChatId: string;
}

export interface HostToolCall extends ToolCaller {
  /** Of the request; another one for each call of an agent. */
  callId: string;
  turnId: string;
  /** Fires when the turn ends or somebody stops the call. */
  signal: AbortSignal;
  /** The headers of the request that tell about the model and the turn, in lower case. */
  headers: ReadonlyMap<string, string>;
}

/** A tool that the application itself offers to the agent. */
export interface BuiltinTool extends Pick<Tool, 'description' | 'inputSchema' | 'annotations'> {
  /** Letters, digits and single underscores; those of connectors have a double one. */
  name: string;
  /** Left out for tools that every conversation has. */
  isVisible?: (caller: ToolCaller) => boolean | Promise<boolean>;
  /**
   * Wrong arguments are answered as a result with `isError`, for the model to mend. Runs as the identity
   * that owns the conversation.
   */
  run: (input: Record<string, unknown>, call: HostToolCall) => Promise<CallToolResult>;
}

/** Knows the agent's built-in tools. Whoever has one registers it at start-up. */
export class BuiltinToolRegistry {
  readonly #tools = new Map<string, BuiltinTool>();

  registerTool(tool: BuiltinTool): Dispose {
    const { name } = tool;
    if (this.#tools.has(name)) {
      throw new CodedError('HOST_TOOL_ALREADY_REGISTERED', { details: { kind: 'tool', name } });
    }
    this.#tools.set(name, tool);
    return () => void this.#tools.delete(name);
  }

  async findTool(name: string, caller: ToolCaller): Promise<BuiltinTool | undefined> {
    const tool = this.#tools.get(name);
    return (await tool?.isVisible?.(caller)) === false ? undefined : tool;
  }

  /** What the caller may see, in the order of registration. */
  async getTools(caller: ToolCaller): Promise<Tool[]> {
    const tools = Array.from(this.#tools.values());
    const visible = await Promise.all(
      tools.map(async ({ isVisible }) => isVisible?.(caller) ?? true),
    );
    return tools
      .filter((_tool, index) => visible[index])
      .map(({ name, description, inputSchema, annotations }) => ({
        name,
        description,
        inputSchema,
        annotations,
      }));
  }
}

export const builtinToolRegistry = new BuiltinToolRegistry();
