import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import type * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { turnServices } from '#main/lib/system/lifecycle/turn-services.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import { CodedError } from '#shared/errors.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import {
  type HostToolCall,
  runWithHostMcpToolContext,
  type ToolVisibilityContext,
} from './host-tool-call.ts';
import { type FetchModels, ModelDescriptionCache } from './model-description.ts';
import { displayCall, type ToolDescription } from './tool-declaration.ts';
import { toInputSchema } from './tool-results.ts';

interface DefinitionOptions {
  executionEnv?: ToolVisibilityContext['executionEnv'];
  /** True while a skill is being created in the calling conversation. */
  skillCreationActive?: boolean;
}

/** A tool that the application itself offers to the agent. */
export interface BuiltinTool extends ToolDescription {
  /** Letters, digits and single underscores. A double underscore marks a connector's tool. */
  name: string;
  /**
   * Describes the input to the model. Each call is parsed with it once, before anything else reads the call: approvals, hooks
   * and the tool all get the result.
   */
  input: z.ZodType<Record<string, unknown>>;
  /** What the model is told of the input, if the schema also takes other forms. */
  shownInput?: z.ZodType;
  /** The requesters for whom the tool is meant. In the turns of others it can be neither seen nor called. */
  audience: readonly TurnRequester[];
  /** True for what concerns the user's conversation as a whole. Sub-agents are not offered it. */
  isForMainAgent?: boolean;
  /**
   * If true, each call waits for the user's approval, as far as the permission mode asks for one. A function says it for
   * one call.
   */
  needsApproval: boolean | ((input: Record<string, unknown>) => boolean);
  /**
   * Returns the input with the content of whatever it refers to, such as a file of arguments. The approval shows this, and the
   * tool runs with it, so that a file cannot change in between.
   */
  resolveInput?: (
    input: Record<string, unknown>,
    call: HostToolCall,
  ) => Promise<Record<string, unknown>>;
  /** Says to whom a call goes, if the conversation decides that and not the input. The approval shows it. */
  findRecipient?: (call: HostToolCall) => string;
  /** True if the tool reads what the owner keeps outside the task. In an application's conversation, each call waits. */
  readsOwnersData?: boolean;
  /** True if the tool spends the owner's credits or changes what they have published. Only the owner then approves a call. */
  usesOwnersAccount?: boolean;
  /** `modelText` lists the models that the user can choose; it is empty until they are known. */
  description?: string | ((options: DefinitionOptions & { modelText: string }) => string);
  /** True if the input is a command line: a `command` with its `args`. One approval can then cover similar ones that only read. */
  isCommandLine?: boolean;
  /** True if the tool needs the real values of protected secrets. All others get only the placeholders. */
  needsSecrets?: boolean;
  /** Without a predicate, every task sees the tool. */
  isVisible?: (context: ToolVisibilityContext) => boolean | Promise<boolean>;
  /** "internal": only the host's relay shims may call the tool, and agents do not see it. */
  visibility?: 'internal';
  /** Marks a tool whose calls need the safety context of the host turn. */
  usesHostTurnSafetyContext?: boolean;
  /** Marks a tool that is refused unless the caller names an engine session. */
  requiresActiveSession?: boolean;
  /** Runs as the conversation's owner. */
  run: (input: Record<string, unknown>, call: HostToolCall) => Promise<CallToolResult>;
}

type TypedTool<Input> = Omit<BuiltinTool, 'input' | 'needsApproval' | 'run'> & {
  input: z.ZodType<Input>;
  needsApproval: boolean | ((input: Input) => boolean);
  run: (input: Input, call: HostToolCall) => Promise<CallToolResult>;
};

/** Declares a tool whose handler gets the type that its schema returns. */
export function defineBuiltinTool<Input extends Record<string, unknown>>(
  tool: TypedTool<Input>,
): BuiltinTool {
  return tool as BuiltinTool;
}

const log = createCategoryLogger('HostTools');

/** An agent misses a tool for a whole turn if it is registered after the listing. */
const longestWaitMs = 5000;
const plainTask: ToolVisibilityContext = {
  requester: 'owner',
  chatType: null,
  boundToIm: false,
  executionEnv: null,
};

/** Holds the agent's built-in tools. Each subsystem registers its own. */
export class BuiltinToolRegistry {
  static #instance: BuiltinToolRegistry | undefined;
  readonly #tools = new Map<string, BuiltinTool>();
  readonly #changes = new Emitter();
  #modelDescription: ModelDescriptionCache | undefined;
  #expected = Promise.resolve();

  /** Fires when a tool is registered or removed. */
  readonly onToolsChanged = this.#changes.on;

  static getInstance(): BuiltinToolRegistry {
    return (BuiltinToolRegistry.#instance ??= new BuiltinToolRegistry());
  }

  /** Throws `HOST_TOOL_ALREADY_REGISTERED` if the name is taken. */
  registerTool(tool: BuiltinTool): Dispose {
    const { name } = tool;
    if (this.#tools.has(name)) {
      throw new CodedError('HOST_TOOL_ALREADY_REGISTERED', { details: { kind: 'tool', name } });
    }
    return this.#put(tool);
  }

  /** Registers a tool that another subsystem adds at run time. It replaces an earlier tool of the same name. */
  registerExternalTool(
    name: string,
    definition: Omit<BuiltinTool, 'name' | 'run'>,
    handler: BuiltinTool['run'],
  ): Dispose {
    return this.#put({ ...definition, name, run: handler });
  }

  /** Makes listings wait a few seconds for the tools of services that are starting. */
  expectTools(started: Promise<void>): void {
    this.#expected = waitAtMost(longestWaitMs, started);
  }

  /** Sets where the models come from that definitions may quote. */
  setModelSource(fetchModels: FetchModels): void {
    this.#modelDescription = new ModelDescriptionCache(fetchModels);
  }

  prefetchModelDescription(): void {
    this.#modelDescription?.prefetch();
  }

  /** Makes open agents list their tools again, after an `isVisible` has changed its answer. */
  announceVisibilityChange(): void {
    this.#changes.emit();
  }

  hasTool(name: string): boolean {
    return this.#tools.has(name);
  }

  isForMainAgent(name: string): boolean {
    return this.#tools.get(name)?.isForMainAgent ?? false;
  }

  /** Returns how to show a call of the tool, or undefined if there is no such tool. */
  displayCall(name: string, input: Record<string, unknown>): ToolDisplay | undefined {
    const tool = this.#tools.get(name);
    return tool && displayCall(tool, input);
  }

  /** Returns the tool if this caller may call it. */
  async findTool(
    name: string,
    { visibility, isRelayCall }: Pick<HostToolCall, 'visibility' | 'isRelayCall'>,
  ): Promise<BuiltinTool | undefined> {
    await turnServices.whenStarted();
    const tool = this.#tools.get(name);
    if (!tool?.audience.includes(visibility.requester)) return undefined;
    if (tool.visibility === 'internal' && !isRelayCall) return undefined;
    return (await tool.isVisible?.(visibility)) === false ? undefined : tool;
  }

  /** Runs a tool's handler with a parsed input. Returns undefined if the caller has no such tool. */
  async callTool(
    name: string,
    input: Record<string, unknown>,
    call: HostToolCall,
  ): Promise<CallToolResult | undefined> {
    const tool = await this.findTool(name, call);
    if (!tool) return undefined;
    if (tool.requiresActiveSession && !call.sessionId)
      throw new CodedError('MCP_CAPABILITY_DENIED');
    return runWithHostMcpToolContext(call, () => tool.run(input, call));
  }

  /** Returns the definitions that are visible in `context`, in registration order. */
  async getTools(context = plainTask, options: DefinitionOptions = {}): Promise<Tool[]> {
    await Promise.all([this.#expected, turnServices.whenStarted()]);
    const modelText = this.#modelDescription?.getText() ?? '';
    this.prefetchModelDescription();
    const definitions = await Promise.all(
      Array.from(this.#tools.keys(), async (name) => {
        const tool = await this.findTool(name, { visibility: context }).catch((error: unknown) => {
          // The agent still needs all the others.
          log.warn('Failed to find out whether a tool is offered', { name, error });
        });
        if (!tool) return [];
        const { description, input, shownInput = input, needsApproval } = tool;
        const text =
          typeof description === 'function' ? description({ ...options, modelText }) : description;
        // An engine that asks about calls by itself should ask about no others than the gateway.
        const annotations = { readOnlyHint: !needsApproval };
        const inputSchema = toInputSchema(shownInput);
        return [{ name, description: text, inputSchema, annotations }];
      }),
    );
    return definitions.flat();
  }

  #put(tool: BuiltinTool): Dispose {
    this.#tools.set(tool.name, tool);
    this.#changes.emit();
    return () => {
      if (this.#tools.get(tool.name) !== tool) return;
      this.#tools.delete(tool.name);
      this.#changes.emit();
    };
  }
}
