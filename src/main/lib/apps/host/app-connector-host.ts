import { Client, type Tool } from '@modelcontextprotocol/client';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import { classifyConnectorDiagnosticFailure } from '#main/lib/mcp/servers/connector-failure.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import { McpConnectorPreparationError } from '#main/lib/mcp/servers/preparation.ts';
import { readMcpToolDirectory } from '#main/lib/mcp/servers/tool-directory.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { APP_SERVICE_ID } from '../constants.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { AppServiceMcpTransport } from './app-service-transport.ts';

const activationTimeoutMs = 30_000;
const closeTimeoutMs = 5000;
const toolTimeoutMs = 10 * 60_000;

/** The MCP server of an application's service, as a connector. */
export interface AppConnectorResource {
  readonly kind: 'service';
  readonly appId: string;
  readonly installationId: string;
  /** The name under which the pool knows the connector. */
  readonly hostServerName: string;
  /** The name that users see. */
  readonly displayName: string;
  /** Everybody's agents can use a public connector, and only those of the application a private one. */
  readonly visibility: 'public' | 'private';
  readonly enabled: boolean;
}

export interface AppConnectorResources {
  entries: () => readonly AppConnectorResource[];
  isAvailable: (resource: AppConnectorResource) => boolean;
}

interface RuntimeRecord {
  readonly ownerId: string;
  readonly scope: AppScope;
}

interface ServerRecord extends RuntimeRecord {
  readonly serverId: string;
  readonly serviceInstanceId: string;
  readonly controller: AbortController;
  client?: Client;
  entry?: PoolClient;
}

interface ConnectorHostDeps {
  readonly scope: LocalIdentityScope;
  readonly resources: AppConnectorResources;
  readonly clients: Pick<
    ApplicationClients,
    'registerIdentityAppServiceClient' | 'unregisterIdentityAppRuntimeClient'
  >;
  /** Calls the service of a running application. */
  readonly invoke: (
    appId: string,
    operation: string,
    payload: unknown,
    options: { readonly timeoutMs: number; readonly signal?: AbortSignal },
  ) => Promise<unknown>;
  readonly activateRuntime?: (request: AppConnectorResource, signal: AbortSignal) => Promise<void>;
  readonly report: (error: unknown) => void;
}

/** Shows the MCP servers that run in applications as connectors. */
export class AppConnectorHost {
  readonly #deps: ConnectorHostDeps;
  readonly #runtimes = new Map<string, RuntimeRecord>();
  readonly #servers = new Map<string, ServerRecord>();
  readonly #preparations = new Map<AbortController, AppConnectorResource>();
  readonly #turns = new KeyedMutex();
  readonly #failures = new Map<string, { appId: string; entry: PoolClient }>();

  constructor(deps: ConnectorHostDeps) {
    this.#deps = deps;
  }

  /** Connects every public connector. One that fails is reported and does not affect the others. */
  async preparePublicConnectors(signal: AbortSignal = new AbortController().signal): Promise<void> {
    const { resources, report } = this.#deps;
    const wanted = resources
      .entries()
      .filter(
        (resource) =>
          resource.visibility === 'public' && resource.enabled && resources.isAvailable(resource),
      );
    await Promise.all(
      wanted.map(async (resource) => {
        try {
          await this.prepare(resource, signal);
        } catch (error) {
          signal.throwIfAborted();
          report(error);
        }
      }),
    );
  }

  /** Starts the application if necessary, and connects to the MCP server of its service. */
  prepare(request: AppConnectorResource, signal?: AbortSignal): Promise<PoolClient> {
    const { hostServerName } = request;
    return this.#turns.run(hostServerName, () => {
      const entry = this.#servers.get(hostServerName)?.entry;
      return entry?.status === 'connected' ? entry : this.#prepareOnce(request, signal);
    });
  }

  async #prepareOnce(request: AppConnectorResource, signal?: AbortSignal): Promise<PoolClient> {
    const { appId, installationId, hostServerName } = request;
    const preparation = new AbortController();
    const attempt = signal ? AbortSignal.any([signal, preparation.signal]) : preparation.signal;
    this.#preparations.set(preparation, request);
    let runtime = this.#runtimes.get(appId);
    let server: ServerRecord | undefined;
    try {
      attempt.throwIfAborted();
      await this.#deps.activateRuntime?.(request, attempt);
      attempt.throwIfAborted();
      runtime = this.#runtimes.get(appId);
      if (runtime?.scope.installationId !== installationId) {
        throw new Error('App Connector Runtime is unavailable');
      }
      const options = { timeoutMs: activationTimeoutMs, signal: attempt };
      await this.#deps.invoke(appId, 'runtime.mcp.activate', {}, options);
      attempt.throwIfAborted();
      server = this.#servers.get(hostServerName);
      if (!server || server.ownerId !== runtime.ownerId) {
        throw new Error('App Service did not register the MCP Server');
      }
      return await this.#connect(request, server, attempt);
    } catch (error) {
      attempt.throwIfAborted();
      const present = this.#servers.get(hostServerName);
      const isOwnState = server
        ? present === server
        : !present || (present.ownerId === runtime?.ownerId && !present.entry);
      if (this.#runtimes.get(appId) === runtime && isOwnState) {
        this.publishFailure(request, error);
      }
      if (error instanceof McpConnectorPreparationError) throw error;
      throw new McpConnectorPreparationError({ stage: 'connect', code: 'connection_failed' });
    } finally {
      this.#preparations.delete(preparation);
    }
  }

  /** Serves the capability "mcp", with which a service registers its server. */
  registerServer({ identity, runtimeEntity }: CapabilityContext, payload: unknown): null {
    const { appId, installationId } = identity;
    const { serverId } = (payload ?? {}) as { serverId?: unknown };
    const runtime = this.#runtimes.get(appId);
    const resource = this.#deps.resources.entries().find((known) => known.appId === appId);
    if (
      runtimeEntity?.kind !== 'service' ||
      typeof serverId !== 'string' ||
      runtime?.scope.installationId !== installationId ||
      !resource
    ) {
      throw new Error('Only the service of a running application can register an MCP server');
    }
    const { serviceInstanceId } = runtimeEntity;
    const known = this.#servers.get(resource.hostServerName);
    if (known?.serverId === serverId && known.serviceInstanceId === serviceInstanceId) return null;
    if (known) this.revoke(resource.hostServerName, known);
    this.#servers.set(resource.hostServerName, {
      ...runtime,
      serverId,
      serviceInstanceId,
      controller: new AbortController(),
    });
    return null;
  }

  /** Takes note of a running application. Connectors of another run of it are revoked. */
  startOwner(ownerId: string, scope: AppScope): void {
    this.#runtimes.set(scope.appId, { ownerId, scope });
    for (const [name, server] of this.#servers) {
      if (server.scope.appId === scope.appId && server.ownerId !== ownerId) {
        this.revoke(name, server);
      }
    }
  }

  /** Withdraws everything of an application that has ended. */
  cleanupOwner(ownerId: string): void {
    const appIds = [...this.#runtimes].flatMap(([appId, runtime]) =>
      runtime.ownerId === ownerId ? [appId] : [],
    );
    for (const [controller, { appId }] of this.#preparations) {
      if (!appIds.includes(appId)) continue;
      controller.abort(new McpConnectorPreparationError({ stage: 'resolve', code: 'unavailable' }));
      this.#preparations.delete(controller);
    }
    for (const [name, { appId, entry }] of this.#failures) {
      if (!appIds.includes(appId)) continue;
      this.#failures.delete(name);
      this.#withdraw(entry);
    }
    for (const appId of appIds) this.#runtimes.delete(appId);
    for (const [name, server] of this.#servers) {
      if (server.ownerId === ownerId) this.revoke(name, server);
    }
  }

  /** Withdraws the servers that have ended with their worker. */
  invalidateService({ appId }: AppScope): void {
    for (const [name, server] of this.#servers) {
      if (server.scope.appId !== appId) continue;
      this.#servers.delete(name);
      void this.pause(server);
    }
  }

  /** Shows the connector as failed, with the reason. */
  publishFailure(request: AppConnectorResource, error: unknown): void {
    const { appId, installationId, hostServerName, visibility } = request;
    const { resources } = this.#deps;
    const resource = resources.entries().find((known) => known.hostServerName === hostServerName);
    if (
      !resource?.enabled ||
      !resources.isAvailable(resource) ||
      resource.installationId !== installationId ||
      resource.visibility !== visibility
    ) {
      return;
    }
    const message = errorMessage(error);
    const entry: PoolClient = {
      ...this.#describe(resource),
      status: 'failed',
      diagnosticFailure: classifyConnectorDiagnosticFailure(error, true),
      preparationFailure: { stage: 'connect', code: 'connection_failed' },
      tools: [],
      callTool: () => Promise.reject(new Error(message)),
      readResource: () => Promise.reject(new Error(message)),
    };
    const server = this.#servers.get(hostServerName);
    this.#publish(entry, server?.entry ?? this.#failures.get(hostServerName)?.entry);
    if (server) server.entry = entry;
    this.#failures.set(hostServerName, { appId, entry });
  }

  /** Ends a server for good. Does nothing if another one has taken its place. */
  revoke(hostServerName: string, server: ServerRecord): void {
    if (this.#servers.get(hostServerName) !== server) return;
    this.#servers.delete(hostServerName);
    const closed = this.pause(server);
    const { ownerId, scope, serverId, serviceInstanceId } = server;
    if (this.#runtimes.get(scope.appId)?.ownerId !== ownerId) return;
    const payload = { serverId, serviceInstanceId, dispose: true };
    closed
      .then(() =>
        this.#deps.invoke(scope.appId, 'runtime.mcp.close', payload, { timeoutMs: closeTimeoutMs }),
      )
      .catch(this.#deps.report);
  }

  /** Withdraws the tools of a server and closes the connection. Resolves once it is closed. */
  async pause(server: ServerRecord): Promise<void> {
    const { client, entry } = server;
    server.controller.abort(new Error('App Connector was revoked'));
    server.client = undefined;
    server.entry = undefined;
    if (entry) this.#withdraw(entry);
    try {
      await client?.close();
    } catch (error) {
      this.#deps.report(error);
    }
  }

  async #connect(
    request: AppConnectorResource,
    server: ServerRecord,
    signal: AbortSignal,
  ): Promise<PoolClient> {
    const { appId, hostServerName } = request;
    const { serverId, controller } = server;
    const connection = AbortSignal.any([signal, controller.signal]);
    const client = new Client({ name: 'NuvikWork', version: getApplicationVersion() });
    const ended = new AbortController();
    const transport = new AppServiceMcpTransport({
      dispatch: (message) =>
        this.#deps.invoke(
          appId,
          'runtime.mcp.message',
          { serverId, message },
          { timeoutMs: toolTimeoutMs, signal: ended.signal },
        ),
      shutdown: async () => ended.abort(),
    });
    let tools: Tool[];
    try {
      await client.connect(transport, { signal: connection, timeout: activationTimeoutMs });
      ({ tools } = await readMcpToolDirectory(client, { signal: connection }));
      connection.throwIfAborted();
    } catch (error) {
      await client.close().catch(this.#deps.report);
      throw error;
    }
    const options = { timeout: toolTimeoutMs };
    const run = <Result>(work: () => Result): Result =>
      runWithChatIdentityScope(this.#deps.scope, work);
    const entry: PoolClient = {
      ...this.#describe(request),
      status: 'connected',
      tools,
      callTool: (name, input, callSignal, { onProgress, meta } = {}) =>
        run(() =>
          client.callTool(
            { name, arguments: input, ...(meta && { _meta: meta }) },
            { ...options, signal: callSignal, onprogress: onProgress },
          ),
        ),
      readResource: (uri, readSignal) =>
        run(() => client.readResource({ uri }, { ...options, signal: readSignal })),
    };
    server.client = client;
    this.#publish(entry, this.#failures.get(hostServerName)?.entry);
    this.#failures.delete(hostServerName);
    server.entry = entry;
    return entry;
  }

  #describe({ hostServerName, displayName, visibility }: AppConnectorResource) {
    return {
      name: hostServerName,
      displayName,
      source: 'nkapp',
      isExternal: true,
      lastUpdated: Date.now(),
      audience: notGuests,
      ...(visibility === 'private' && { runtimePolicy: { toolExposure: 'scoped' } as const }),
    };
  }

  #publish(entry: PoolClient, previous: PoolClient | undefined): void {
    this.#deps.clients.registerIdentityAppServiceClient(this.#deps.scope, entry, previous);
  }

  #withdraw(entry: PoolClient): void {
    this.#deps.clients.unregisterIdentityAppRuntimeClient(this.#deps.scope, entry);
  }
}

/** Returns the connector of each service that has an MCP server of its own. */
export function toAppConnectorResource(
  { appId, installationId, name }: AppScope & { readonly name: string },
  serviceId = APP_SERVICE_ID,
): AppConnectorResource {
  return {
    kind: 'service',
    appId,
    installationId,
    // An application id contains no slash, so no other application can have this name.
    hostServerName: `nkapp.${appId}/${serviceId}`,
    displayName: name,
    visibility: 'public',
    enabled: true,
  };
}
