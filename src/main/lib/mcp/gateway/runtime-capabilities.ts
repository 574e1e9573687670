import { randomBytes } from 'node:crypto';
import {
  assertLocalIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { ToolVisibilityContext } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { ToolExecutionScope } from '../servers/execution-scope.ts';

/** The header that carries an engine session's capability token. */
export const capabilityHeader = 'x-internal-capability';

export type ToolTurn = GuardedTurn & { readonly hostTurnId: string };

/** The engine session of one conversation. */
export interface ToolAgent {
  chatId: string;
  subChatId: string;
  /** The task's folder. */
  cwd: string;
  /** The policy of every turn that this session runs. */
  policy: TurnPolicy;
  /** Returns undefined between turns. */
  getRunningTurn: () => ToolTurn | undefined;
  /** Aborts when the engine session closes, which revokes its capability. */
  closed?: AbortSignal;
  /** Defaults to ["connectors"]. Without that capability the session gets only the built-in tools. */
  capabilities?: readonly 'connectors'[];
  /** Set for the session of an application. */
  catalogContext?: {
    appUpstreamName: string;
    executionScope?: ToolExecutionScope & { id: string };
  };
}

/** An engine session's right to list tools while it is open, and to call them during its turns. */
export class CapabilityContext {
  readonly token = randomBytes(32).toString('base64url');
  readonly scope: LocalIdentityScope;
  readonly agent: ToolAgent;
  readonly capabilities: readonly 'connectors'[];
  /** The calls in flight, by request id. */
  readonly calls = new Map<string | number, AbortController>();
  /** The connector revision that listed each resource to this session, by URI. */
  readonly resources = new Map<
    string,
    Pick<ConnectorRecord, 'name' | 'connectorId' | 'configRevision'>
  >();
  /** The services whose tools the latest listing left to the search tools. */
  deferredServices: readonly string[] = [];
  /** Set while the workspace CLI may call back from the virtual machine. */
  kpwVmInvocation?: { hostTurnGeneration: string; toolCallId: string; invocation: unknown };
  readonly #revocation = new AbortController();

  constructor(scope: LocalIdentityScope, agent: ToolAgent) {
    this.scope = scope;
    this.agent = agent;
    this.capabilities = agent.capabilities ?? ['connectors'];
  }

  getVisibilityContext(): ToolVisibilityContext {
    const { requester, chatType, boundToIm, executionEnvironment } = this.agent.policy;
    const executionEnv = executionEnvironment === 'sandbox' ? 'vzx' : executionEnvironment;
    const { chatId: sourceChatId, subChatId } = this.agent;
    return { requester, chatType, boundToIm, executionEnv, sourceChatId, subChatId };
  }

  getRevocationSignal(): AbortSignal {
    return this.#revocation.signal;
  }

  /** Throws `MCP_CAPABILITY_DENIED` once revoked, and an identity error once the identity has left. */
  assertCurrentContext(): void {
    this.#revocation.signal.throwIfAborted();
    assertLocalIdentityScope(this.scope);
  }

  /** Waits while the identity's sign-in is being renewed. */
  async waitForAuthorization(signal?: AbortSignal): Promise<void> {
    await waitForChatIdentityScope(this.scope, signal);
    this.assertCurrentContext();
  }

  /** Runs `work` as the session's identity. The result is dropped if the context has ended meanwhile. */
  async runWithContext<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
    await this.waitForAuthorization(signal);
    const result = await runWithChatIdentityScope(this.scope, work);
    await this.waitForAuthorization(signal);
    return result;
  }

  revoke(): void {
    this.#revocation.abort(new ConnectorError('MCP_CAPABILITY_DENIED'));
  }
}

/** Issues and revokes capability contexts. A conversation has at most one. */
export class McpRuntimeCapabilities {
  readonly #bySubChat = new Map<string, CapabilityContext>();
  readonly #byToken = new Map<string, CapabilityContext>();

  /** Issues a context and revokes the conversation's previous one. */
  open(scope: LocalIdentityScope, agent: ToolAgent): CapabilityContext {
    this.findBySubChat(agent.subChatId)?.revoke();
    const context = new CapabilityContext(scope, agent);
    this.#bySubChat.set(agent.subChatId, context);
    this.#byToken.set(context.token, context);
    context.getRevocationSignal().addEventListener('abort', () => {
      this.#bySubChat.delete(agent.subChatId);
      this.#byToken.delete(context.token);
    });
    if (agent.closed?.aborted) context.revoke();
    agent.closed?.addEventListener('abort', () => context.revoke(), { once: true });
    return context;
  }

  find(token: string): CapabilityContext | undefined {
    return this.#byToken.get(token);
  }

  findBySubChat(subChatId: string): CapabilityContext | undefined {
    return this.#bySubChat.get(subChatId);
  }

  revokeAll(): void {
    for (const context of this.#byToken.values()) context.revoke();
  }
}
