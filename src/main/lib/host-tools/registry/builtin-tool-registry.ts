import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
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
export interface BuiltinTool extends Pick<Tool, 'inputSchema' | 'annotations'> {
  /** Letters, digits and single underscores; those of connectors have a double one. */
  name: string;
  description?: string | (() => Promise<string>);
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
  readonly #changes = new Emitter();

  /** A tool has come or gone. */
  readonly onToolsChanged = this.#changes.on;

  registerTool(tool: BuiltinTool): Dispose {
    const { name } = tool;
    if (this.#tools.has(name)) {
      throw new CodedError('HOST_TOOL_ALREADY_REGISTERED', { details: { kind: 'tool', name } });
    }
    this.#tools.set(name, tool);
    this.#changes.emit();
    return () => {
      if (this.#tools.get(name) !== tool) return;
      this.#tools.delete(name);
      this.#changes.emit();
    };
  }

  hasTool(name: string): boolean {
    return this.#tools.has(name);
  }

  async findTool(name: string, caller: ToolCaller): Promise<BuiltinTool | undefined> {
    const tool = this.#tools.get(name);
    return (await tool?.isVisible?.(caller)) === false ? undefined : tool;
  }

  /** Undefined when the caller has no such tool. */
  async callTool(
    name: string,
    input: Record<string, unknown>,
    call: HostToolCall,
  ): Promise<CallToolResult | undefined> {
    const tool = await this.findTool(name, call);
    return tool?.run(input, call);
  }

  /** What the caller may see, in the order of registration. */
  async getTools(caller: ToolCaller): Promise<Tool[]> {
    const tools = await Promise.all(
      Array.from(this.#tools.values(), async (tool) => {
        if ((await tool.isVisible?.(caller)) === false) return [];
        const { name, description, inputSchema, annotations } = tool;
        const text = typeof description === 'function' ? await description() : description;
        return [{ name, description: text, inputSchema, annotations }];
      }),
    );
    return tools.flat();
  }
}

export const builtinToolRegistry = new BuiltinToolRegistry();
