import type * as z from 'zod';
import { getChatIdentityScope, assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { withDeadline, DeadlineError } from '#shared/async/deadline.ts';
import {
  type ConnectorCard,
  connectorPageSchema,
  type HubInstall,
  hubInstallListSchema,
  hubInstallSchema,
} from '#shared/skill-hub/connector-records.ts';
import { hubInstallsPath, hubListPath } from '#shared/skill-hub/paths.ts';
import {
  type ConnectorAccessPolicySnapshot,
  type ConnectorAction,
  decideConnectorAccess,
} from '../../access/access-policy.ts';
import { ConnectorError } from '../../connectors/connector-error.ts';
import { composioMcpPath, type ComposioInstall, type ComposioRuntime } from './composio-runtime.ts';
import { type ComposioConnectorView, createView, toRuntimeInstall } from './composio-view.ts';
import type { HubRequest, HubRequests, MarketContext } from './hub-requests.ts';
import { conflict, readPublicConnectorInstallConfig } from './install-config.ts';

interface Deps {
  hub: HubRequests;
  runtime: ComposioRuntime;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  /** Returns undefined before the account manager exists. */
  getAccounts: () => { captureAuthOperationIdentity: () => (() => boolean) | null } | undefined;
  refreshTimeoutMs?: number;
}

interface Operation {
  appModeId?: string;
  /** The runtime's revision when the operation began. */
  revision: number;
  signal: AbortSignal;
  assertCurrent: () => void;
}

const pageSize = 100;
const slugPrefix = /^composio-/;

/** Lists, installs and switches the applications of the hosted provider, and keeps its runtime up to date. */
export class ComposioConnectorServiceImpl {
  readonly #deps: Deps;
  #pending = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(context?: MarketContext): Promise<ComposioConnectorView[]> {
    const operation = this.captureOperation(context);
    if (!this.#isAllowed(['discover', 'configure'])) return this.#clear(operation);
    const views = await this.#loadViews(operation);
    if (!this.#isAllowed(['discover', 'configure'])) return this.#clear(operation);
    this.#project(views, operation);
    return views.filter(
      ({ id, serverKey }) =>
        this.#isAllowed(['discover'], id) && this.#isAllowed(['discover'], serverKey),
    );
  }

  /** Reads the account's installs into the runtime. */
  async refreshRuntime(): Promise<void> {
    const { runtime, refreshTimeoutMs = 15_000 } = this.#deps;
    const operation = this.captureOperation();
    if (!runtime.isSupported() || !this.#isAllowed(['configure', 'discover'])) {
      this.#clear(operation);
      return;
    }
    try {
      await withDeadline(
        refreshTimeoutMs,
        async (signal) => {
          const views = await this.#loadViews({ ...operation, signal });
          signal.throwIfAborted();
          if (this.#isAllowed(['configure', 'discover'])) this.#project(views, operation);
          else this.#clear(operation);
        },
        { signal: operation.signal },
      );
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      throw new Error(`Composio runtime refresh timed out after ${refreshTimeoutMs} ms`, {
        cause: error,
      });
    }
  }

  async install(connectorId: string, context: MarketContext): Promise<void> {
    const { hub, runtime } = this.#deps;
    const operation = this.captureOperation(context);
    const card = await this.#loadAllowedCard(connectorId, 'install', operation);
    const guard = (): void => {
      operation.assertCurrent();
      this.#require(['install', 'configure'], card.id, card.server_key);
    };
    const marketContext = { code: context.code, assertCurrent: guard };
    const config = await readPublicConnectorInstallConfig(connectorId, marketContext, hub);
    const isSame =
      config.connector_kind === 'composio' &&
      config.server_key === card.server_key &&
      config.toolkit_slug === card.server_key.replace(slugPrefix, '') &&
      config.gateway_path === composioMcpPath;
    if (!isSame) throw conflict();
    const install = await this.#send(hubInstallsPath, hubInstallSchema, operation, {
      method: 'POST',
      json: {
        resource_type: 'connector',
        resource_id: connectorId,
        resource_origin: 'public',
        enabled: true,
      },
      assertCurrent: guard,
    });
    if (install.resource_id !== config.id) throw conflict();
    runtime.upsertInstall(toRuntimeInstall(createView(card, install, true, runtime.isSupported())));
    operation.assertCurrent();
  }

  async setEnabled(installId: string, enabled: boolean): Promise<void> {
    const { runtime } = this.#deps;
    const operation = this.captureOperation();
    const known = runtime.getInstall(installId);
    const action = enabled ? 'enable' : 'disable';
    if (known) this.#require([action], known.connectorId, known.toolkitSlug);
    const card = enabled ? await this.#loadCardToEnable(installId, known, operation) : undefined;
    const path = `${hubInstallsPath}/${encodeURIComponent(installId)}`;
    const install = await this.#send(path, hubInstallSchema, operation, {
      method: 'PATCH',
      json: { enabled },
    });
    if (card) {
      const view = createView(card, install, true, runtime.isSupported());
      runtime.upsertInstall(toRuntimeInstall(view));
    } else if (
      known &&
      this.#isAllowed(['discover'], install.resource_id) &&
      this.#isAllowed(['discover'], known.toolkitSlug)
    ) {
      runtime.upsertInstall({ ...known, enabled: false });
    } else {
      runtime.removeInstall(installId);
    }
    operation.assertCurrent();
  }

  /** Aborts all running operations, because their account is about to leave. */
  cancelPendingAuthorizations(): void {
    this.#pending.abort(new LocalIdentityError('IDENTITY_SCOPE_STALE'));
    this.#pending = new AbortController();
  }

  /** Captures for whom the operation runs. Its guard must pass after every wait. */
  captureOperation(context?: MarketContext): Operation {
    const { getAccounts, runtime } = this.#deps;
    const accounts = getAccounts();
    const isSameAccount = accounts?.captureAuthOperationIdentity();
    const scope = getChatIdentityScope();
    const assertCurrent = (): void => {
      context?.assertCurrent();
      if (scope) assertLocalIdentityScope(scope);
      if (accounts && accounts === getAccounts() && isSameAccount?.()) return;
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    };
    assertCurrent();
    const { signal } = linkedAbort(this.#pending.signal);
    return { appModeId: context?.code, revision: runtime.captureRevision(), signal, assertCurrent };
  }

  /** The installed connectors are read as well, because the public list may no longer hold them. */
  async #loadViews(operation: Operation): Promise<ComposioConnectorView[]> {
    const isSupported = this.#deps.runtime.isSupported();
    const [publicCards, installs] = await Promise.all([
      isSupported ? this.#listCards(operation) : [],
      this.#listInstalls(operation),
    ]);
    const installOf = new Map(installs.map((install) => [install.resource_id, install]));
    const publicIds = new Set(publicCards.map(({ id }) => id));
    const isComplete = [...installOf.keys()].every((id) => publicIds.has(id));
    const installedCards = isComplete ? [] : await this.#listCards(operation, true);
    const cards = new Map([...publicCards, ...installedCards].map((card) => [card.id, card]));
    return [...cards.values()]
      .filter(({ connector_kind: kind }) => kind === 'composio')
      .map((card) => createView(card, installOf.get(card.id), publicIds.has(card.id), isSupported));
  }

  async #listCards(operation: Operation, isInstalled = false): Promise<ConnectorCard[]> {
    const cards: ConnectorCard[] = [];
    for (let page = 1, last = 1; page <= last; page++) {
      if (!this.#isAllowed(['discover'])) return [];
      const query = {
        client: 'desktop',
        origin: 'public',
        page,
        limit: pageSize,
        ...(isInstalled && { installed: 'true' }),
      };
      const path = hubListPath('connector');
      const answer = await this.#send(path, connectorPageSchema, operation, { query });
      cards.push(...answer.items);
      last = answer.pagination.max_page;
    }
    return cards;
  }

  async #listInstalls(operation: Operation): Promise<HubInstall[]> {
    const query = { resource_type: 'connector' };
    return (await this.#send(hubInstallsPath, hubInstallListSchema, operation, { query })).items;
  }

  async #loadAllowedCard(
    id: string,
    action: ConnectorAction,
    operation: Operation,
  ): Promise<ConnectorCard> {
    this.#require([action, 'discover'], id);
    const find = (cards: ConnectorCard[]) => cards.find((card) => card.id === id);
    const installed =
      action === 'install' ? undefined : find(await this.#listCards(operation, true));
    const card = installed ?? find(await this.#listCards(operation));
    if (card?.connector_kind !== 'composio') {
      throw new Error(`Composio connector catalog entry not found: ${id}`);
    }
    this.#require([action, 'discover'], id, card.server_key);
    return card;
  }

  async #loadCardToEnable(
    installId: string,
    known: ComposioInstall | undefined,
    operation: Operation,
  ): Promise<ConnectorCard> {
    const connectorId =
      known?.connectorId ??
      (await this.#listInstalls(operation)).find(({ id }) => id === installId)?.resource_id;
    if (connectorId === undefined) {
      throw new Error(`Composio connector install not found: ${installId}`);
    }
    const card = await this.#loadAllowedCard(connectorId, 'enable', operation);
    this.#require(['configure'], connectorId, card.server_key);
    return card;
  }

  #send<Result>(
    path: string,
    schema: z.ZodType<Result>,
    { appModeId, signal, assertCurrent }: Operation,
    options: Partial<HubRequest>,
  ): Promise<Result> {
    return this.#deps.hub.requestJson(path, schema, {
      appModeId,
      signal,
      assertCurrent,
      ...options,
    });
  }

  #project(views: readonly ComposioConnectorView[], { revision, assertCurrent }: Operation): void {
    assertCurrent();
    const installs = views.filter(({ installed }) => installed).map(toRuntimeInstall);
    this.#deps.runtime.replaceInstalls(installs, { expectedRevision: revision });
  }

  #clear(operation: Operation): [] {
    this.#project([], operation);
    return [];
  }

  #isAllowed(actions: readonly ConnectorAction[], id?: string): boolean {
    const connector = { source: 'market', ...(id !== undefined && { id }) } as const;
    const policy = this.#deps.accessPolicy();
    return actions.every((action) => decideConnectorAccess(policy, connector, action));
  }

  #require(actions: readonly ConnectorAction[], ...ids: string[]): void {
    if (ids.every((id) => this.#isAllowed(actions, id))) return;
    throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
  }
}
