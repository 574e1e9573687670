import type {
  CallToolResult,
  Progress,
  ReadResourceResult,
  Tool,
} from '@modelcontextprotocol/client';
import type { ToolDescription } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorFailure } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** The rules that the owner of a client sets for it. */
export interface RuntimePolicy {
  isAvailable?: () => boolean;
  /** "scoped" hides the client outside its application's sessions. */
  toolExposure?: 'scoped';
  /** The upstream name of the application that configures the client. */
  configurationOwner?: string;
  /** "configuration" rules out credentials from any other place. */
  credentials?: 'configuration';
}

export type PoolClientStatus =
  | 'pending'
  | 'connected'
  | 'unhealthy'
  | 'failed'
  | 'needs-setup'
  | 'needs-auth'
  /** The authorisation flow is looking for the authorisation server. */
  | 'discovering'
  /** The authorisation flow is waiting for the user. */
  | 'authenticating';

export interface PreparationFailure {
  stage: 'resolve' | 'connect' | 'discover';
  code: 'unavailable' | 'needs_auth' | 'connection_failed' | 'tool_discovery_failed';
}

export interface ToolCallOptions {
  /** The folder of the task that makes the call. */
  cwd?: string;
  /** The conversation that makes the call. */
  subChatId?: string;
  onProgress?: (progress: Progress) => void;
  /** Sent as the request's `_meta`. */
  meta?: Record<string, unknown>;
}

/** Says which view a caller may read. `assertCurrent` throws once the tool call no longer has it. */
export interface McpAppReadContext {
  resourceUri: string;
  assertCurrent: () => void | Promise<void>;
}

/** A message that a view sends to the code of its package. */
export interface AppMessage {
  subChatId: string;
  /** Names the view. */
  sourceId: string;
  type: string;
  data: unknown;
}

/** What a view logs. */
export interface PageLogLine {
  level: 'debug' | 'info' | 'warn' | 'error';
  message: string;
}

interface AppRuntimeIdentity {
  readonly appId: string;
  readonly installationId: string;
  /** Changes with every update of the application. */
  readonly packageRevision: string;
}

interface LocalMcpApps {
  readonly enabled: boolean;
  readonly installationId: string;
  readonly packageRevision: string;
  readonly resources: readonly {
    readonly toolName: string;
    readonly resourceUri: string;
    /** True if the application changes the page for each call. */
    readonly hasHtmlTransform: boolean;
  }[];
}

/** A server in the pool: a connector of the identity, or a client of an application. */
export interface PoolClient {
  /** Unique within an identity. */
  readonly name: string;
  readonly displayName?: string;
  /** Returns the name that users know, in their language, if it is another one. */
  readonly getTitle?: () => string;
  readonly source: string;
  readonly status: PoolClientStatus;
  /** When the status or the tools last changed, in epoch milliseconds. */
  readonly lastUpdated?: number;
  readonly diagnosticFailure?: ConnectorFailure;
  readonly preparationFailure?: PreparationFailure;
  /** True if the user has signed in to the connector. */
  readonly hasAuthToken?: boolean;
  /** True once repeated authorisation failures have stopped automatic attempts. */
  readonly authLoopBlocked?: boolean;
  readonly tools: readonly Tool[];
  /** The configuration that the client was connected from. */
  readonly originalConfig?: StoredServerConfig;
  /** True for an in-process client. */
  readonly isExternal?: boolean;
  /** True if the application itself brings the tools, so that their annotations can be relied on. */
  readonly hasTrustedAnnotations?: boolean;
  /** The requesters for whom the tools are meant. Without it, they are meant for everybody. */
  readonly audience?: readonly TurnRequester[];
  /** Says how to show the calls of tools that the application itself brings, by tool name. */
  readonly toolDescriptions?: Readonly<Record<string, ToolDescription>>;
  /** Returns a tool's own title. Only for tools that reach nothing beyond their own data, because a title can mislead. */
  readonly getToolTitle?: (toolName: string) => string | undefined;
  /** Returns the input in the words that users know from the tool's application. */
  readonly listToolInput?: (
    toolName: string,
    input: Record<string, unknown>,
  ) => Record<string, unknown>;
  /** If false, the client's tools are always listed in full. */
  readonly lazyLoadable?: boolean;
  /** Identifies the connector record, for a connector of the identity. */
  readonly identityBinding?: { connectorId: string; configRevision: number };
  /** Set for the client of a running application. */
  readonly runtimeOwner?: 'app-runtime';
  /** Identifies the running application that owns the client. */
  readonly appRuntimeIdentity?: AppRuntimeIdentity;
  /** The pages that an application brings for the results of its tools. */
  readonly localMcpApps?: LocalMcpApps;
  /** Says whether every agent gets a running application's tools (the default), or only its own sessions. */
  readonly appRuntimeToolExposure?: 'global-model' | 'own-sessions';
  /** The pool sets this when an application's client is registered. */
  appRuntimeIdentityScope?: LocalIdentityScope;
  /** The workbench package that the client belongs to. Only conversations with that package get its tools. */
  readonly vadavorId?: string;
  /** True for a workbench package that comes with the application. */
  readonly isHostManaged?: boolean;
  readonly runtimePolicy?: RuntimePolicy;
  /** Absent if all tools are allowed. */
  readonly getAllowedTools?: () => readonly Tool[] | Promise<readonly Tool[]>;
  callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    options?: ToolCallOptions,
  ): Promise<CallToolResult>;
  readResource(uri: string, signal: AbortSignal): Promise<ReadResourceResult>;
  /** Answers a message that a view has sent to the code behind it. Only workbench packages take such messages. */
  handleAppMessage?(message: AppMessage): Promise<unknown>;
  /** Adds what a view has logged to the log of its package. Connectors have none. */
  writePageLog?(line: PageLogLine): void;
  /** Reads the document of a view. It is absent on clients whose `readResource` reads them too. */
  readMcpAppResource?(
    uri: string,
    context: McpAppReadContext,
    signal: AbortSignal,
  ): Promise<ReadResourceResult>;
}

export function isAwaitingAuthorization({ status, authLoopBlocked }: PoolClient): boolean {
  return (
    authLoopBlocked === true || ['needs-auth', 'discovering', 'authenticating'].includes(status)
  );
}
