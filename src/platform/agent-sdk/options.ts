import type { AroundToolRun } from './tools/tool.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { HookCallbackMatcher, HookEventName } from './hooks.ts';
import type { McpServerConfig } from './mcp/mcp-config.ts';
import type { ModelFailure } from './model/model-failure.ts';
import type { FileAccessOptions } from './tools/file-access.ts';
import type { ShellReporting } from './tools/bash.ts';
import type { RunShellCommand } from './tools/shell-command.ts';

/** A message of the prompt stream. */
export interface PromptMessage extends SdkUserMessage {
  /** The host's turn id. It is passed to `auth` for each model request that this message causes. */
  request_set_id?: string;
  /**
   * Adds the message to the running turn at its next step, instead of starting a new turn. Progress is reported
   * as "command_lifecycle". The message is cancelled if no turn is running.
   */
  steering?: boolean;
}

/** Describes how to reach the model gateway. HTTP MCP servers use the same `fetch`. */
export interface AgentTransport {
  fetch: typeof globalThis.fetch;
  /** Fetches web pages. Models choose their addresses, so it must reach public servers only. */
  fetchPage: typeof globalThis.fetch;
  /** The gateway's address, without "/v1". */
  baseUrl: string;
}

/** Describes a model on the user's own server, which the SDK reaches directly and not through the gateway. */
export interface OwnKeyModel {
  payload: {
    provider: string;
    /** Empty for a server that needs no key. */
    api_key: string;
    model: string;
    /** The server's address, with or without "/v1", or the full URL of its endpoint. */
    url?: string;
    style?: string;
  };
  fetch: typeof globalThis.fetch;
  /** The language in which failures say what the user can change. The default is English. */
  language?: string;
}

export interface ModelSettings {
  id: string;
  /** Defaults to "anthropic". For an own-key model it defaults to the payload's style or provider, then "openai". */
  format?: ModelApiFormat;
  ownKey?: OwnKeyModel;
  contextWindow: number;
  maxOutputTokens: number;
  /** The number of tokens that the model may spend on thinking. Thinking is off below 1024. */
  thinkingBudget?: number;
  /** Takes the place of `thinkingBudget` in the Chat Completions and Responses formats. */
  reasoningEffort?: 'low' | 'medium' | 'high';
  /** Set to false for a model without vision. It gets a placeholder in place of each image. */
  readsImages?: boolean;
}

export interface RequestLimits {
  maxAttempts: number;
  /** Milliseconds before the first retry. The delay doubles with each further one. */
  retryDelay: number;
  maxRetryDelay: number;
  /** A request times out after this many milliseconds without data. */
  silenceLimit: number;
}

export interface ModelRetry {
  nextAttempt: number;
  maxAttempts: number;
  retryDelayMs: number;
  failure: ModelFailure;
}

/** Defines a sub-agent that the main agent may start. */
export interface AgentDefinition {
  description: string;
  prompt: string;
  /** Lists tool names, "*" for all tools, or "Agent(one,two)" for the sub-agents that it may start. */
  tools?: string[];
  disallowedTools?: string[];
  model?: string;
  /** Kept for other engines. Here a sub-agent always ends within the turn that started it. */
  background?: boolean;
  maxTurns?: number;
}

export interface SkillDefinition {
  name: string;
  description: string;
  /** The path of its SKILL.md. The files beside it may be read without approval, unless its folder links elsewhere. */
  file: string;
  /** Other names under which the skill can be loaded. */
  aliases?: string[];
  /** The folder of the plugin that the skill belongs to. Its instructions may refer to that folder. */
  pluginRoot?: string;
}

/** Defines a slash command. The user types its name and any arguments, and the model reads the expanded prompt. */
export interface PluginCommand {
  /** The name without its slash, for example "kit:review". */
  name: string;
  expand: (argumentText: string) => string;
}

/** A command that a plugin wants to run at an event. The host runs it, for every engine. */
export interface PluginHook {
  event: string;
  matcher?: string;
  command: string;
  /** The time-out in seconds. */
  timeout?: number;
  /** The plugin's folder, which its scripts look up in their environment. */
  pluginRoot?: string;
}

/** Lists what an installed plugin adds to a session. */
export interface PluginContribution {
  name: string;
  commands?: PluginCommand[];
  agents?: Record<string, AgentDefinition>;
  skills?: SkillDefinition[];
  hooks?: PluginHook[];
  mcpServers?: Record<string, McpServerConfig>;
}

export interface PluginSet {
  plugins: PluginContribution[];
  /** The number of plugins that could not be read. */
  errorCount: number;
}

export interface PermissionContext {
  signal: AbortSignal;
  toolUseID: string;
  /** The tool call that started the requesting sub-agent, or null for the main agent. */
  parentToolUseId: string | null;
  /** Names who asks, if that is not the agent. */
  requester?: string;
  /** The folder of the plugin whose command this is. */
  pluginRoot?: string;
  /** The real path that the call wants to touch. It touches no other one after the approval. */
  path?: string;
  /** The same path, if it lies outside the session's directories. */
  blockedPath?: string;
}

export type SdkPermissionResult =
  | { behavior: 'allow'; updatedInput?: Record<string, unknown> }
  | {
      behavior: 'deny';
      message: string;
      /** Ends the turn as well. */
      interrupt?: boolean;
      toolDenialKind?: 'interrupted' | 'user-rejected' | 'permission-rule' | 'cancelled';
      decisionClassification?: 'user_reject';
    };

export type CanUseTool = (
  toolName: string,
  input: Record<string, unknown>,
  context: PermissionContext,
) => Promise<SdkPermissionResult>;

/** Describes an MCP server's request that the user fill in a form or visit a page. */
export type ElicitationRequest = { serverName: string; message: string } & (
  | { mode: 'form'; requestedSchema: Record<string, unknown> }
  | { mode: 'url'; url: string; elicitationId: string }
);

export type ElicitationAnswer = {
  action: 'accept' | 'decline' | 'cancel';
  content?: Record<string, string | number | boolean | string[]>;
};

export interface QueryOptions extends FileAccessOptions {
  /** Consists of letters, digits and hyphens. With `resume`, the session must exist and is continued. */
  sessionId: string;
  resume?: boolean;
  cwd: string;
  additionalDirectories?: string[];
  /** This directory holds tool results that are too large for the model. */
  temporaryDirectory: string;

  transport: AgentTransport;
  auth?: (request: {
    sessionId: string;
    turnId?: string;
  }) => Record<string, string> | Promise<Record<string, string>>;
  /** Returns the model. It is called before each turn, so the user can switch models within a conversation. */
  model: () => ModelSettings;
  /** Resolves the model that an agent definition names. By default the name is used as the model id. */
  resolveAgentModel?: (name: string) => Promise<ModelSettings>;
  requestLimits?: Partial<RequestLimits>;
  /** Called before each attempt of a model request. Unlike `auth`, it is also called for own-key models. */
  onModelRequest?: (request: { turnId: string | undefined }) => void;
  onModelRetry?: (retry: ModelRetry) => void;
  /** Called before a steering message joins the running turn. If it resolves to false, the agent never reads it. */
  claimSteering?: (uuid: string) => Promise<boolean>;

  systemPrompt?: string;
  /** Names the entry of `agents` that gives the main agent its prompt and tools. */
  agent?: string;
  agents?: Record<string, AgentDefinition>;
  skills?: SkillDefinition[];
  mcpServers?: Record<string, McpServerConfig>;
  /** Loads the plugins, at the start and on `reloadPlugins`. */
  loadPlugins?: () => Promise<PluginSet>;
  /** Restricts the offered tools to these. By default all are offered. */
  tools?: string[];
  disallowedTools?: string[];
  /** Returns whether only the main agent is offered the tool. A sub-agent still gets it if its definition names it. */
  isForMainAgent?: (tool: string) => boolean;
  maxTurns?: number;

  /** Approves or denies a call that needs permission. Without this callback such calls are denied. */
  canUseTool?: CanUseTool;
  onElicitation?: (
    request: ElicitationRequest,
    context: { signal: AbortSignal },
  ) => Promise<ElicitationAnswer>;
  hooks?: Partial<Record<HookEventName, HookCallbackMatcher[]>>;
  /** Returns the permission mode that is passed to hooks. */
  permissionMode?: () => string;

  /** The environment of shell commands and of stdio MCP servers. */
  env?: Record<string, string>;
  runShellCommand?: RunShellCommand;
  shellReporting?: ShellReporting;
  /** Wraps each allowed tool call. The input that it passes to `run` reaches only the tool. */
  aroundToolRun?: AroundToolRun;
  abortController?: AbortController;
  log?: CategoryLogger;
  /** The session's log entries are also appended to this file. */
  debugFile?: string;
}
