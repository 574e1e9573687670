import { AgentCapabilityError } from '#shared/apps/errors.ts';
import {
  type AgentAcceptanceSnapshot,
  type AgentBinding,
  type AgentResponseScope,
  createAppSessionAgentResponseScope,
} from '../response-model.ts';
import { readClientRequestId } from './response-requests.ts';
import type { StoredResponse } from './response-rows.ts';
import type { ResponseAdmissionRepository } from './response-store.ts';

/** Who asks, and in which session. The signal fires when the worker that asks has ended. */
export interface AgentResponseContext {
  readonly binding: AgentBinding & { readonly signal?: AbortSignal };
  readonly agent: AgentAcceptanceSnapshot & { readonly scope?: AgentBinding };
  readonly appSessionId: string;
}

interface Deps {
  readonly store: Pick<ResponseAdmissionRepository, 'find'>;
  /** Throws `CAPABILITY_REVOKED` once the worker may no longer ask. */
  readonly assertBindingUsable: (binding: AgentBinding) => void;
  /** Takes up the application's responses of earlier starts, which comes before each operation. */
  readonly ensureLifecycleLoaded: (appId: string) => void;
}

/** Lets the code of an application reach the responses in its sessions, until its worker or the service has ended. */
export class ResponseAccess {
  readonly #deps: Deps;
  readonly #lifetime = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Fires when nobody can reach responses any more. */
  get ended(): AbortSignal {
    return this.#lifetime.signal;
  }

  end(): void {
    this.#lifetime.abort();
  }

  assertAvailable(): void {
    if (!this.ended.aborted) return;
    throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', 'agent responses are unavailable');
  }

  /** Begins an operation. The returned check runs again after each wait. */
  open(context: AgentResponseContext): () => void {
    const assertUsable = this.captureUsability(context);
    assertUsable();
    this.#deps.ensureLifecycleLoaded(context.binding.appId);
    return assertUsable;
  }

  /** Returns a check that fails once the caller is gone. */
  captureUsability({ binding }: AgentResponseContext): () => void {
    return () => {
      this.assertAvailable();
      if (binding.signal?.aborted) {
        const message = 'agent capability binding is no longer active';
        throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
      }
      this.#deps.assertBindingUsable(binding);
    };
  }

  /** Finds a response of the caller's own session. An update may have changed the session's agent since. */
  locate({ binding, appSessionId }: AgentResponseContext, responseId: string): StoredResponse {
    const { store } = this.#deps;
    const stored = store.find(binding.appId, readClientRequestId(responseId, 'responseId'));
    const isOurs =
      stored?.scope.appSessionId === appSessionId &&
      stored.scope.principalType === binding.principal.type &&
      stored.scope.principalId === binding.principal.id;
    if (isOurs) return stored;
    const message = 'Agent Response was not found';
    throw new AgentCapabilityError('RESPONSE_NOT_FOUND', message, { param: 'responseId' });
  }
}

export function scopeOf({
  binding,
  agent,
  appSessionId,
}: AgentResponseContext): AgentResponseScope {
  const identify = ({ appId, runtimeInstanceId, generation, principal }: AgentBinding) => ({
    appId,
    runtimeInstanceId,
    generation,
    principal: { type: principal.type, id: principal.id },
  });
  const { scope, ...acceptance } = agent;
  return createAppSessionAgentResponseScope({
    binding: identify(binding),
    agent: { ...acceptance, ...(scope && { scope: identify(scope) }) },
    appSessionId,
  });
}
