import * as z from 'zod';
import type { Page } from '#platform/shell/api.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import {
  type AssistantConnectorAction,
  assistantConnectorActionSchema,
  assistantConnectorCancellationSchema,
  type AssistantConnectorStatus,
} from '#shared/spaces/assistant-requests.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceApi } from '../api/space-api.ts';
import type { SpaceAuthorizationWindows } from './authorization-windows.ts';

const catalogPath = '/user/integrations?page_size=200&page_number=1';
const catalogTimeoutMs = 10_000;
const provider = 'wecom';

const systemIntegrations = z.object({
  data: z.object({
    integrations: z.array(z.object({ provider: z.string(), unique_key: z.unknown().optional() })),
  }),
});
const integrationKey = z.string().regex(/^[\w.-]{1,128}$/);
const connectionSchema = z.object({
  data: z.object({ connection: z.object({ connection_id: z.string().min(1) }) }),
});

/** The page that asks for an action. */
export interface ActionCaller {
  page: Pick<Page, 'id'>;
  window: { readonly isClosed: boolean; readonly page: Pick<Page, 'id'> };
}

interface Deps {
  requestSpaceApi: SpaceApi['requestSpaceApi'];
  /** Throws unless the scope's account has a personal assistant. */
  assertPersonalAssistantAvailable: (scope: SpaceScope) => void;
  windows: Pick<SpaceAuthorizationWindows, 'authorize'>;
}

interface Authorization {
  owner: number;
  scope: SpaceScope;
  abort: () => void;
}

/** Connects the personal assistant to WeCom, where the deployment offers that. */
export class PersonalAssistantConnectorService {
  readonly #deps: Deps;
  readonly #authorizations = new Map<string, Authorization>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the key of the WeCom integration, or undefined if there is none. */
  async readWecomKey(
    scope: SpaceScope,
    assertCurrent: () => void,
    signal?: AbortSignal,
  ): Promise<string | undefined> {
    const { ok, status, data } = await this.#deps.requestSpaceApi(scope, {
      method: 'GET',
      path: catalogPath,
      timeoutMs: catalogTimeoutMs,
      signal,
      assertCurrent,
    });
    assertCurrent();
    if (!ok) throw new SpaceApiError(status, 'assistant_system_connector_catalog_failed');
    const { integrations } = systemIntegrations.parse(data).data;
    const found = integrations.find((integration) => integration.provider === provider);
    return found && (integrationKey.safeParse(found.unique_key).data ?? provider);
  }

  /** Performs an action. Only one authorisation runs under an id at a time. */
  async perform(
    input: unknown,
    caller: ActionCaller,
    signal?: AbortSignal,
  ): Promise<AssistantConnectorStatus> {
    const action = assistantConnectorActionSchema.parse(input);
    const { scope } = action;
    this.#deps.assertPersonalAssistantAvailable(scope);
    if (action.action !== 'authorize') return this.performAction(action, signal);
    const { page, window } = caller;
    if (window.isClosed || window.page.id !== page.id)
      throw new SpaceApiError(403, 'assistant_connector_authorization_owner_mismatch');
    const { authorizationId } = action;
    if (this.#authorizations.has(authorizationId))
      throw new SpaceApiError(409, 'assistant_connector_authorization_conflict');
    const { signal: ended, abort } = linkedAbort(signal);
    this.#authorizations.set(authorizationId, { owner: page.id, scope, abort });
    try {
      return await this.performAction(action, ended);
    } finally {
      this.#authorizations.delete(authorizationId);
    }
  }

  /** Ends a running authorisation. Only the page that has started it may. */
  cancelAuthorization(input: unknown, { page }: ActionCaller): void {
    const { scope, authorizationId } = assistantConnectorCancellationSchema.parse(input);
    this.#deps.assertPersonalAssistantAvailable(scope);
    const running = this.#authorizations.get(authorizationId);
    if (!running) return;
    const isOwner =
      running.owner === page.id &&
      running.scope.userId === scope.userId &&
      running.scope.orgId === scope.orgId;
    if (!isOwner) throw new SpaceApiError(403, 'assistant_connector_authorization_owner_mismatch');
    running.abort();
  }

  async performAction(
    { action, scope }: AssistantConnectorAction,
    signal?: AbortSignal,
  ): Promise<AssistantConnectorStatus> {
    const { assertPersonalAssistantAvailable, windows } = this.#deps;
    const assertCurrent = (): void => {
      signal?.throwIfAborted();
      assertPersonalAssistantAvailable(scope);
    };
    assertCurrent();
    const key = await this.readWecomKey(scope, assertCurrent, signal);
    if (!key) return { isOffered: false, isConnected: false };
    if (action === 'status')
      return { isOffered: true, isConnected: await this.#isConnected(scope, key, signal) };
    const { ok, status, data } = await this.#deps.requestSpaceApi(scope, {
      method: 'POST',
      path: `/user/integrations/${encodeURIComponent(key)}/connect-session`,
      signal,
      assertCurrent,
    });
    if (!ok) throw new SpaceApiError(status, 'assistant_connector_authorization_failed');
    const connectionId = await windows.authorize(data, { signal });
    assertCurrent();
    return { isOffered: true, isConnected: connectionId !== null };
  }

  async #isConnected(scope: SpaceScope, key: string, signal?: AbortSignal): Promise<boolean> {
    const path = `/user/connections/lookup?${new URLSearchParams({ provider_config_key: key })}`;
    const { ok, data } = await this.#deps.requestSpaceApi(scope, { method: 'GET', path, signal });
    return ok && connectionSchema.safeParse(data).success;
  }
}
