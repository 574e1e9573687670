import { randomBytes } from 'node:crypto';
import type { ToolCaller } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';

/** The header in which an agent shows for which conversation it speaks. */
export const capabilityHeader = 'x-internal-capability';

/** The agent of a conversation. */
export interface ToolAgent extends ToolCaller {
  /** Undefined between the turns. */
  getRunningTurn: () => { hostTurnId: string; signal: AbortSignal } | undefined;
}

/** What an agent may do with tools: see them while it is open, and call them while it has a turn. */
export interface CapabilityContext {
  /** Who shows it speaks for the agent. */
  readonly capability: string;
  readonly scope: LocalIdentityScope;
  readonly agent: ToolAgent;
  /** The calls under way, by the ids of their requests. */
  readonly calls: Map<string | number, AbortController>;
  /** Which connector, as it was then, has shown it each resource. */
  readonly resources: Map<string, Pick<ConnectorRecord, 'name' | 'configRevision'>>;
}

export class McpRuntimeCapabilities {
  readonly #bySubChat = new Map<string, CapabilityContext>();
  readonly #byCapability = new Map<string, CapabilityContext>();

  /** Ends that of an earlier agent of the conversation. */
  open(scope: LocalIdentityScope, agent: ToolAgent): CapabilityContext {
    const earlier = this.#bySubChat.get(agent.subChatId);
    if (earlier) this.#byCapability.delete(earlier.capability);
    const capability = randomBytes(32).toString('base64url');
    const session: CapabilityContext = {
      capability,
      scope,
      agent,
      calls: new Map(),
      resources: new Map(),
    };
    this.#bySubChat.set(agent.subChatId, session);
    this.#byCapability.set(capability, session);
    return session;
  }

  find(capability: string): CapabilityContext | undefined {
    return this.#byCapability.get(capability);
  }

  clear(): void {
    this.#bySubChat.clear();
    this.#byCapability.clear();
  }
}
