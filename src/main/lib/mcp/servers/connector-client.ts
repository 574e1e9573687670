import { isDeepStrictEqual } from 'node:util';
import type { Tool } from '@modelcontextprotocol/client';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorFailure, ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { resolveConnectionConfig } from '../markets/definitions/connection-config.ts';
import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';
import type { ExternalClient } from './external-connection.ts';
import type { PoolClient } from './pool-client.ts';
import { sanitizeConnectorText } from './sanitize-error.ts';
import type { ServerEnvironment } from './server-connection.ts';

export interface ConnectorClientDeps {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  environment: ServerEnvironment;
  /** Set for a connector whose backend is inside the application. */
  externalClient?: ExternalClient;
  onChanged: () => void;
  log: CategoryLogger;
}

type Description = Omit<PoolClient, 'callTool' | 'readResource' | 'readMcpAppResource'>;

/** Describes one revision of an identity's connector, with the status and the tools that others see. */
export abstract class ConnectorClient implements Description {
  readonly scope: LocalIdentityScope;
  readonly record: ConnectorRecord;
  readonly name: string;
  readonly displayName: string;
  readonly source: string;
  readonly originalConfig: StoredServerConfig;
  readonly lazyLoadable: boolean | undefined;
  readonly identityBinding: PoolClient['identityBinding'];
  readonly externalClient: ExternalClient | undefined;
  readonly getAllowedTools: PoolClient['getAllowedTools'];
  /** In milliseconds since the application has started, because the clock can be set back. */
  readonly createdAt = performance.now();
  status: PoolClient['status'] = 'pending';
  diagnosticFailure: ConnectorFailure | undefined;
  tools: Tool[] = [];
  /** When the status or the tools last changed, in epoch milliseconds. */
  lastUpdated = Date.now();
  hasAuthToken = false;
  protected readonly deps: ConnectorClientDeps;

  constructor(deps: ConnectorClientDeps) {
    const { scope, record, externalClient, log } = deps;
    const { connectorId, configRevision } = record;
    this.deps = deps;
    this.scope = scope;
    this.record = record;
    this.name = record.name;
    this.displayName = record.displayName;
    this.source = record.source;
    this.originalConfig = resolveConnectionConfig(record, log);
    this.lazyLoadable = externalClient?.lazyLoadable ?? this.originalConfig.lazyLoadable;
    this.identityBinding = { connectorId, configRevision };
    this.externalClient = externalClient;
    this.getAllowedTools = externalClient?.getAllowedTools?.bind(externalClient);
  }

  /** The record with the configuration that the connection is made from. */
  get connectionRecord(): ConnectorRecord {
    return { ...this.record, config: this.originalConfig };
  }

  get authLoopBlocked(): boolean {
    return this.deps.environment.authorizations?.isLoopBlocked(this.record) ?? false;
  }

  get isExternal(): boolean {
    return this.externalClient !== undefined;
  }

  get hasTrustedAnnotations(): boolean {
    return this.externalClient?.hasTrustedAnnotations === true;
  }

  get audience(): PoolClient['audience'] {
    return this.externalClient?.audience;
  }

  get toolDescriptions(): PoolClient['toolDescriptions'] {
    return this.externalClient?.toolDescriptions;
  }

  protected setStatus(status: PoolClient['status']): void {
    const { environment, onChanged } = this.deps;
    this.status = status;
    // An external client keeps its sign-in itself.
    const authorizations = this.isExternal ? undefined : environment.authorizations;
    this.hasAuthToken = authorizations?.hasToken(this.scope, this.record) ?? false;
    this.lastUpdated = Date.now();
    if (status === 'connected') this.diagnosticFailure = undefined;
    onChanged();
  }

  protected setTools(tools: Tool[]): void {
    if (isDeepStrictEqual(tools, this.tools)) return;
    this.tools = tools;
    this.lastUpdated = Date.now();
    this.deps.onChanged();
  }

  protected recordFailure(error: unknown): ConnectorFailure {
    const failure = classifyConnectorDiagnosticFailure(error, true);
    this.diagnosticFailure = { ...failure, message: this.sanitize(failure.message) };
    this.deps.log.warn('Connector failed', { name: this.name, code: failure.code });
    return failure;
  }

  /** Returns the error's message without the connector's secrets. */
  protected describe(error: unknown): string {
    return this.sanitize(errorMessage(error));
  }

  protected sanitize(text: string): string {
    return sanitizeConnectorText(text, this.originalConfig);
  }
}
