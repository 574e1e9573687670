import type { HarnessPluginLaunchPlan } from '#main/lib/extensions/plugin-runtime/strategies/launch-plan.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type { MODEL_EXECUTION_HARNESSES } from '#shared/profile/schema/execution-modes.ts';
import type {
  AnswerNotes,
  EngineModelProtocol,
  UpstreamFailure,
} from '../model-connections/model-connection.ts';
import type { EngineMetadata } from './engine-content.ts';
import type { EngineEventListener } from './engine-event-channel.ts';

export type EngineId = (typeof MODEL_EXECUTION_HARNESSES)[number];

export const ENGINE_CAPABILITY_IDS = {
  sessionModes: 'session.modes',
  sessionConfiguration: 'session.configuration',
  addDirectories: 'session.directories.add',
  manualCompaction: 'session.compaction.manual',
} as const;

export interface EngineCapability {
  id: (typeof ENGINE_CAPABILITY_IDS)[keyof typeof ENGINE_CAPABILITY_IDS];
  support: 'native' | 'unsupported';
  source: 'protocol-negotiated' | 'adapter-static';
  reason?: string;
  metadata?: EngineMetadata;
}

/** Tells an engine how to reach its model. */
export interface EngineModelEndpoint {
  /** The address that the protocol's paths are appended to, usually ending in "/v1". */
  baseUrl: string;
  /** The token of the loopback proxy. It must never be the gateway credential. */
  apiKey: string;
  apiProtocol: EngineModelProtocol;
  /** The name under which the engine records the provider in its history. */
  providerName?: string;
  modelId: string;
  headers?: Record<string, string>;
  contextWindow?: number;
  maxOutputTokens?: number;
  supportsImages?: boolean;
  /** The catalogue's reasoning effort, or "inherit". Without it the model is treated as not reasoning. */
  reasoningEffort?: string;
  /** A program that prints the key. Engines that support one use it in place of `apiKey`. */
  tokenCommand?: { command: string; args: string[] };
  /** Returns and forgets the failure of the latest model request. Engines drop its HTTP status. */
  takeLastFailure?: () => UpstreamFailure | undefined;
  getAnswerNotes?: () => AnswerNotes;
  /** True for a model on the user's own server, whose failures are worded differently. */
  isOwnKey?: boolean;
}

export interface EngineMcpServer {
  type: 'http';
  url: string;
  headers?: Readonly<Record<string, string>>;
  /** The time limit of a tool call, in milliseconds. */
  timeout?: number;
}

export interface EnginePlugins {
  launchPlan: HarnessPluginLaunchPlan;
  /** Changes with any file of the plugins. */
  filesRevision: string | null;
}

export interface EngineSessionConfig {
  engineId: EngineId;
  /** Selects the engine's private storage. Without it, temporary storage is used. */
  taskId?: string;
  workingDir: string;
  additionalDirectories?: readonly string[];
  systemPrompt?: string;
  /** The sub-agents that the engine may start. Only Nuvik Code takes them. */
  agents?: Readonly<Record<string, AgentDefinition>>;
  /** The plugins that the engine loads itself. Only Nuvik Code takes them. */
  plugins?: EnginePlugins;
  model: EngineModelEndpoint;
  /** The engine does not ask before it calls these servers, so they must authorise each call themselves. */
  mcpServers?: Readonly<Record<string, EngineMcpServer>>;
  /** The whole environment of the engine process. The default is that of this process. */
  environment?: Record<string, string | undefined>;
  /** Native tools to remove, by the engine's names. "*" removes all of them. */
  nativeDeniedToolNames?: readonly string[];
  /** The engine's own session to reopen. If that fails, a new one is opened and `resumed` is false. */
  resumeSessionId?: string;
  /** Keeps the process after the session closes, for the next session with an equal configuration. */
  resident?: boolean;
  residentAcpFallbackReason?: string;
  diagnosticContext?: { executionEnv?: string };
  /** Carries the options of the in-process engine. */
  hostExtension?: unknown;
  /** Aborts the opening of the session. */
  signal?: AbortSignal;
}

export interface EnginePromptInput {
  text: string;
  resourceLinks?: readonly { uri: string; name: string; mimeType?: string }[];
  images?: readonly { data: string; mimeType: string; uri?: string }[];
  audios?: readonly { data: string; mimeType: string }[];
}

export interface EnginePromptOptions {
  runId?: string;
  /** Cancels the run. */
  signal?: AbortSignal;
  /** Attributes the prompt to a turn, which makes a snapshot of its context usable afterwards. */
  source?: { turnId: string; requestSetId: string };
  /** The W3C trace context of the turn, for engines that trace their work. */
  traceparent?: string;
  /** The caller's channel for input that arrives during the run. It is closed when the run ends. */
  steering?: { close(): void };
}

export interface EngineTokenUsage {
  input_tokens?: number;
  output_tokens?: number;
  cache_read_input_tokens?: number;
  cache_creation_input_tokens?: number;
}

export interface EngineRunResult {
  runId: string;
  /** Is "end_turn", "max_tokens", "cancelled" or, together with `failure`, "error". */
  stopReason: string;
  errorMessage?: string;
  failure?: EngineFailure;
  usage?: EngineTokenUsage;
}

/** One conversation with an engine. It runs one prompt at a time. */
export interface EngineSession {
  readonly engineId: EngineId;
  /** The engine's own id for this session. */
  readonly harnessSessionId: string | undefined;
  /** True if the session of `resumeSessionId` was reopened with its history. */
  readonly resumed: boolean;
  /** True if the process outlives this session. */
  readonly residentProcess: boolean;
  /** False once the session is closed or its engine has failed. */
  readonly isReusable: boolean;
  readonly capabilities: { effective: readonly EngineCapability[] } | undefined;
  subscribe(listener: EngineEventListener): Dispose;
  /**
   * Runs one turn, which ends with exactly one `RunFinished` or `RunError`. A failed run resolves with its
   * failure. Rejects only if another prompt is running.
   */
  prompt(input: EnginePromptInput, options?: EnginePromptOptions): Promise<EngineRunResult>;
  /** Stops the running turn and resolves when it has ended. The session stays open. */
  cancel(): Promise<void>;
  /** Lets the live session use more directories. Returns the directories that it now has. */
  addDirectories?(directories: readonly string[]): Promise<string[]>;
  /** Ends the session. Rejects with an `EngineFailureError` if its process could not be stopped. */
  close(): Promise<void>;
}
