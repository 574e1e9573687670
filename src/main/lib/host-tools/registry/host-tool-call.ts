import { AsyncLocalStorage } from 'node:async_hooks';
import type { ApprovalPolicy, TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { RelayCapability } from './relay-capability.ts';
import type { ShellExecutionEnvironment } from '../shell/execution-environment.ts';

/** Describes the task for which tools are listed or called. */
export interface ToolVisibilityContext {
  /** Who has asked for the turn. */
  requester: TurnRequester;
  chatType: string | null;
  /** True when the task is bound to a conversation on a chat platform. */
  boundToIm: boolean;
  executionEnv: ShellExecutionEnvironment | null;
  sourceChatId?: string;
  subChatId?: string;
}

/** The context of one call of a host tool. */
export interface HostToolCall {
  chatId: string;
  subChatId: string;
  /** The id of the MCP request. */
  callId: string;
  turnId: string;
  /** The engine's session, if the engine names it. */
  sessionId?: string;
  /** The task's folder. */
  cwd: string;
  visibility: ToolVisibilityContext;
  /** Says who answers if the tool asks for a confirmation. */
  approvals: ApprovalPolicy;
  /** The application whose session makes the call, if any. */
  appUpstreamName?: string;
  executionScope?: { id: string; signal: AbortSignal };
  /** True when one of the host's own relay shims makes the call. */
  isRelayCall?: boolean;
  /** The sandboxed command on whose behalf the shim makes the call, if any. */
  vzxCliRelay?: RelayCapability;
  /** Aborts when the turn ends or the call is cancelled. */
  signal: AbortSignal;
  /** The host's own "x-internal-" request headers, by lower-case name. */
  headers: ReadonlyMap<string, string>;
  /** The values of each "x-dovri-" header that the engine has sent, by lower-case name. */
  forwardedHeaders?: ReadonlyMap<string, readonly string[]>;
  /**
   * Must be called before anybody contacts a web address that the agent has named. It asks as for a page that the agent
   * reads, with the same approved sites. Throws if the address may not be contacted.
   */
  admitAddress: (url: string) => Promise<void>;
  /** Sends a progress notification, if the caller has asked for them. */
  reportProgress: (progress: { progress: number; total?: number; message?: string }) => void;
}

const currentCall = new AsyncLocalStorage<HostToolCall>();

export function runWithHostMcpToolContext<Result>(call: HostToolCall, work: () => Result): Result {
  return currentCall.run(call, work);
}

/** Returns the host tool call that the running code belongs to, if any. */
export function getHostMcpToolContext(): HostToolCall | undefined {
  return currentCall.getStore();
}
