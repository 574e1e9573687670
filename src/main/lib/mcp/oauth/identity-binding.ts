import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { TicketReader } from './token-redirects.ts';

/** Follows the revisions of a connector that changes its own configuration during a sign-in. */
export interface RevisionTracker {
  scope: LocalIdentityScope;
  connectorId: string;
  /** Throws if the connector was changed by somebody else. */
  assertCurrent: () => void;
}

/** The identity and the connector revision for which a sign-in was started. */
export interface IdentityOAuthCapture {
  scope: LocalIdentityScope;
  connectorId: string;
  revision: number;
  /** In epoch milliseconds. */
  deadline: number;
  kibuyRevision?: RevisionTracker;
}

interface Deps {
  /** Returns undefined in shared mode, where connectors belong to no identity. */
  requireScope: () => LocalIdentityScope | undefined;
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'execution' | 'getRuntimeConnector'>;
}

/** A sign-in that waits for more than ten minutes was probably given up. */
export const oauthFlowTimeoutMs = 10 * 60_000;

/** Binds each sign-in to the identity and the configuration that started it. */
export class IdentityOAuthBinding {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined in shared mode. */
  captureIdentityOAuth(
    serverName: string,
    kibuyRevision?: RevisionTracker,
  ): IdentityOAuthCapture | undefined {
    const { requireScope, store } = this.#deps;
    const scope = requireScope();
    if (!scope) return undefined;
    const record: ConnectorRecord | undefined =
      store.byName(scope, serverName) ?? store.getRuntimeConnector(scope, serverName);
    if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    const { connectorId, configRevision: revision } = record;
    const isTracked =
      !kibuyRevision ||
      (kibuyRevision.connectorId === connectorId &&
        isSameIdentityScope(kibuyRevision.scope, scope));
    if (!isTracked) throw new CodedError('IDENTITY_OAUTH_STALE');
    const deadline = Date.now() + oauthFlowTimeoutMs;
    return { scope, connectorId, revision, deadline, ...(kibuyRevision && { kibuyRevision }) };
  }

  /** Throws if the identity has left, the connector has changed or the time is up. */
  assertIdentityOAuth(capture: IdentityOAuthCapture | undefined): void {
    if (!capture) return;
    const { scope, connectorId, revision, deadline, kibuyRevision } = capture;
    assertLocalIdentityScope(scope);
    if (Date.now() >= deadline) throw new CodedError('IDENTITY_OAUTH_STALE');
    if (kibuyRevision) {
      kibuyRevision.assertCurrent();
      return;
    }
    const record = this.#deps.store.execution(scope, connectorId);
    if (record?.configRevision !== revision) throw new CodedError('IDENTITY_OAUTH_STALE');
  }
}

/** Opens a reader of current tickets. It stops when the signal aborts. */
export type TicketSource = (signal: AbortSignal) => Promise<TicketReader>;

interface TicketDeps {
  /** Returns the current user's id. */
  getUserId: () => string | undefined;
  /** Returns how to get the tickets of a flow, or undefined if its server takes none. */
  findTicketSource?: (flow: { serverName: string }) => TicketSource | undefined;
  binding: IdentityOAuthBinding;
}

interface TicketedFlow {
  serverName: string;
  signal?: AbortSignal;
  isCurrent: () => boolean;
}

/**
 * Returns the function that supplies a flow's token requests with identity tickets, or undefined if they go without.
 * Every read of a ticket checks that the flow, the user and the connector are still the same.
 */
export function bindOAuthIdentityTicket(
  userId: string | undefined,
  flow: TicketedFlow,
  capture: IdentityOAuthCapture | undefined,
  { getUserId, findTicketSource, binding }: TicketDeps,
): (() => Promise<TicketReader>) | undefined {
  const openReader = findTicketSource?.(flow);
  if (!openReader) return undefined;
  return async () => {
    const readTicket = await openReader(flow.signal ?? new AbortController().signal);
    return () => {
      if (!flow.isCurrent() || getUserId() !== userId) {
        throw new CodedError('MCP_OAUTH_FLOW_STALE', {
          message: 'OAuth operation is no longer current',
        });
      }
      binding.assertIdentityOAuth(capture);
      return readTicket();
    };
  };
}
