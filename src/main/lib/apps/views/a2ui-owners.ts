import { isDeepStrictEqual } from 'node:util';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import type { AgentAcceptanceSnapshot } from '../agents/response-model.ts';

type AppRuntimeIdentity = NonNullable<PoolClient['appRuntimeIdentity']>;

/** The session of an application's agent in which a conversation runs. */
interface ConversationOwner {
  readonly appId: string;
  readonly sessionId: string;
  readonly agent: AgentAcceptanceSnapshot;
}

interface Deps {
  findConversationOwner: (subChatId: string) => ConversationOwner | undefined;
  /** Throws or rejects if the session no longer shows what its application sends. */
  assertSessionAvailable: (owner: ConversationOwner) => void | Promise<void>;
  /** Returns the check of the task that works with this installation, or undefined if there is none. */
  findDeskBinding: (
    subChatId: string,
    identity: AppRuntimeIdentity,
  ) => { assertCurrent: () => void } | undefined;
  /** Returns a connected client of the identity. */
  findClient: (serverName: string) => PoolClient | undefined;
}

export interface SurfaceOwner {
  readonly assertSessionActive: () => void | Promise<void>;
  readonly assertCurrent: () => void;
}

/** The running application that has sent a form. */
export interface FormOwner extends SurfaceOwner {
  readonly owner: PoolClient;
  readonly identity: AppRuntimeIdentity;
}

/** Finds out which application may show forms in a conversation. */
export class A2uiOwners {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null unless the conversation belongs to the application, or works with it. */
  resolveA2uiConversationOwner(
    subChatId: string,
    identity: AppRuntimeIdentity,
  ): SurfaceOwner | null {
    const { findConversationOwner, assertSessionAvailable, findDeskBinding } = this.#deps;
    try {
      const owner = findConversationOwner(subChatId);
      if (!owner) {
        const binding = findDeskBinding(subChatId, identity);
        if (!binding) return null;
        const { assertCurrent } = binding;
        return { assertSessionActive: () => undefined, assertCurrent };
      }
      if (owner.appId !== identity.appId) return null;
      return {
        assertSessionActive: () => assertSessionAvailable(owner),
        assertCurrent() {
          if (isDeepStrictEqual(findConversationOwner(subChatId), owner)) return;
          throw new Error('A2UI application conversation is no longer available');
        },
      };
    } catch {
      return null;
    }
  }

  /** Returns the connected application that has sent a form, or null if it may not show it there. */
  resolveA2uiAppOwner(
    subChatId: string | undefined,
    serverName: string | undefined,
  ): FormOwner | null {
    if (!subChatId || !serverName) return null;
    const { findClient } = this.#deps;
    try {
      const owner = findClient(serverName);
      const identity = owner?.runtimeOwner && owner.appRuntimeIdentity;
      if (!owner || !identity) return null;
      const conversation = this.resolveA2uiConversationOwner(subChatId, identity);
      if (!conversation) return null;
      return {
        owner,
        identity,
        assertSessionActive: conversation.assertSessionActive,
        assertCurrent() {
          conversation.assertCurrent();
          const current = findClient(serverName);
          if (current === owner && isDeepStrictEqual(current.appRuntimeIdentity, identity)) return;
          throw new Error('A2UI application installation is no longer active');
        },
      };
    } catch {
      return null;
    }
  }
}
