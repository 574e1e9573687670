import type { CategoryLogger } from '#shared/logger.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { HookCallbackMatcher, HookEventName } from './hooks.ts';
import type { McpServerConfig } from './mcp/mcp-config.ts';
import type { ModelFailure } from './model/model-failure.ts';
import type { RunShellCommand } from './tools/shell-command.ts';

/** A message of the prompt stream. */
export interface PromptMessage extends SdkUserMessage {
  /** The host's turn; handed to `auth` with each model request that the message leads to. */
  request_set_id?: string;
  /**
   * Joins the running turn as soon as the model can read it, instead of starting a turn of its own. Its
   * way is reported as "command_lifecycle"; without a running turn it is cancelled.
   */
  steering?: boolean;
}

/** The road to the model. */
export interface AgentTransport {
  fetch: typeof globalThis.fetch;
  /** Of a server that speaks the Anthropic Messages API, without "/v1". */
  baseUrl: string;
}

export interface ModelSettings {
  id: string;
  contextWindow: number;
  maxOutputTokens: number;
  /** Tokens that the model may think before it answers; it does not think without them. */
  thinkingBudget?: number;
  /** False for a model that would refuse them: it is told where they were. */
  readsImages?: boolean;
}

export interface RequestLimits {
  maxAttempts: number;
  /** Milliseconds before the first repetition; each further one waits twice as long. */
  retryDelay: number;
  maxRetryDelay: number;
  /** Milliseconds without a single byte after which a request counts as lost. */
  silenceLimit: number;
}

export interface ModelRetry {
  nextAttempt: number;
  maxAttempts: number;
  retryDelayMs: number;
  failure: ModelFailure;
}

/** An agent that the main agent may start for a part of the work. */
export interface AgentDefinition {
  description: string;
  prompt: string;
  /** Names, "*" for all, or "Agent(one,two)" for the agents it may start itself. */
  tools?: string[];
  disallowedTools?: string[];
  model?: string;
  maxTurns?: number;
}

export interface SkillDefinition {
  name: string;
  description: string;
  /** Its SKILL.md; the files beside it may be read without asking. */
  file: string;
}

/** What an installed plugin adds to a session. */
export interface PluginContribution {
  name: string;
  commands?: string[];
  agents?: Record<string, AgentDefinition>;
  skills?: SkillDefinition[];
  mcpServers?: Record<string, McpServerConfig>;
}

export interface PluginSet {
  plugins: PluginContribution[];
  /** Plugins that could not be read. */
  errorCount: number;
}

export interface PermissionContext {
  signal: AbortSignal;
  toolUseID: string;
  /** The call that started the sub-agent which asks; null for the main agent. */
  parentToolUseId: string | null;
  /** The path outside the session's directories that the call wants to touch. */
  blockedPath?: string;
}

export type SdkPermissionResult =
  | { behavior: 'allow'; updatedInput?: Record<string, unknown> }
  | {
      behavior: 'deny';
      message: string;
      /** Ends the turn as well. */
      interrupt?: boolean;
    };

export type CanUseTool = (
  toolName: string,
  input: Record<string, unknown>,
  context: PermissionContext,
) => Promise<SdkPermissionResult>;

/** An MCP server wants to know something from the user: the fields of a form, or a visit to a page. */
export type ElicitationRequest = { serverName: string; message: string } & (
  | { mode: 'form'; requestedSchema: Record<string, unknown> }
  | { mode: 'url'; url: string; elicitationId: string }
);

export type ElicitationAnswer = {
  action: 'accept' | 'decline' | 'cancel';
  content?: Record<string, string | number | boolean | string[]>;
};

export interface QueryOptions {
  /** Letters, digits and hyphens. With `resume`, the session must exist and is continued. */
  sessionId: string;
  resume?: boolean;
  cwd: string;
  additionalDirectories?: string[];
  /** Holds results that are too large for the model. */
  temporaryDirectory: string;

  transport: AgentTransport;
  auth?: (request: {
    sessionId: string;
    turnId?: string;
  }) => Record<string, string> | Promise<Record<string, string>>;
  /** Asked before each turn, so that the user can switch models in the middle of a conversation. */
  model: () => ModelSettings;
  /** Finds the model that an agent definition names; without it the name is taken as it is. */
  resolveAgentModel?: (name: string) => Promise<ModelSettings>;
  requestLimits?: Partial<RequestLimits>;
  onModelRetry?: (retry: ModelRetry) => void;

  systemPrompt?: string;
  /** The entry of `agents` that is the main agent, with its prompt and tools. */
  agent?: string;
  agents?: Record<string, AgentDefinition>;
  skills?: SkillDefinition[];
  mcpServers?: Record<string, McpServerConfig>;
  /** Read at the start and on `reloadPlugins`. */
  loadPlugins?: () => Promise<PluginSet>;
  /** The only tools offered; all of them without it. */
  tools?: string[];
  disallowedTools?: string[];
  maxTurns?: number;

  /** Guarded calls are refused without it. */
  canUseTool?: CanUseTool;
  onElicitation?: (
    request: ElicitationRequest,
    context: { signal: AbortSignal },
  ) => Promise<ElicitationAnswer>;
  hooks?: Partial<Record<HookEventName, HookCallbackMatcher[]>>;
  /** Told to hooks, which may depend on it. */
  permissionMode?: () => string;

  /** The environment of shell commands and of MCP servers that are programs. */
  env?: Record<string, string>;
  runShellCommand?: RunShellCommand;
  abortController?: AbortController;
  log?: CategoryLogger;
}
