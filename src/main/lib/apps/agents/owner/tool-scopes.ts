import type { SessionReference } from '#shared/apps/errors.ts';
import { canonicalJson } from '#shared/json.ts';

/** Names the run for which an application's own agent may call the tools of that application. */
export interface RegisteredAgentToolScope {
  readonly ownerRunId: string;
  readonly appId: string;
  /** The accepted definition of the agent. */
  readonly spec: Readonly<Record<string, unknown>>;
}

interface Entry {
  readonly sessionKey: string;
  readonly scope: RegisteredAgentToolScope;
}

/** Lets a tool call find the scope of its run, but only from inside the session that runs it. */
export class RegisteredAgentToolScopes {
  readonly #entries = new Map<string, Entry>();

  register({ ownerRunId, appId, spec }: RegisteredAgentToolScope, session: SessionReference): void {
    const scope = Object.freeze({ ownerRunId, appId, spec });
    const entry = { sessionKey: keyOf(session), scope };
    const known = this.#entries.get(ownerRunId);
    if (known && canonicalJson(known) !== canonicalJson(entry)) {
      throw new Error('Registered Agent Tool scope conflicts with an active owner Run');
    }
    if (!known) this.#entries.set(ownerRunId, entry);
  }

  resolveActive(
    session: SessionReference | undefined,
    ownerRunId: string | undefined,
  ): RegisteredAgentToolScope | null {
    const entry = ownerRunId === undefined ? undefined : this.#entries.get(ownerRunId);
    return entry && session && entry.sessionKey === keyOf(session) ? entry.scope : null;
  }

  release(ownerRunId: string | undefined): void {
    if (ownerRunId !== undefined) this.#entries.delete(ownerRunId);
  }
}

function keyOf({ kind, sessionId }: SessionReference): string {
  return JSON.stringify([kind, sessionId]);
}
