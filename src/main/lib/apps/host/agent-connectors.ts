import path from 'node:path';
import * as z from 'zod';
import {
  encodeParameter,
  safeDecodeParameters,
} from '#main/lib/data/settings/secret-parameters.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { HostCliConnector } from '#main/lib/cli-connectors/tools.ts';
import type { ApplicationTools } from '#main/lib/mcp/gateway/session-catalog.ts';
import type { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import { ConnectorInstance } from '#main/lib/mcp/servers/connector-instance.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import type { ServerEnvironment } from '#main/lib/mcp/servers/server-connection.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import type { Secrets } from '#platform/shell/api.ts';
import type { AgentConnectorFailure } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { AGENT_CONNECTORS_PERMISSION } from '#shared/apps/permissions.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type StoredServerConfig, storedServerConfigSchema } from '#shared/mcp/server-config.ts';
import {
  type AppConnectorRecord,
  createAppConnectorResolver,
  type PrivateAppConnector,
  validateAppConnectorBinding,
  validateAppMcpConnectorConfig,
} from './connector-bindings.ts';
import type { InstalledApp } from './installed-app.ts';
import type { AppCapability } from './runtime-source.ts';

const connectTimeoutMs = 20_000;
const maxConnectors = 32;

const storedSchema = z.record(
  z.string(),
  z.object({
    enabled: z.boolean(),
    agentIds: z.array(z.string()),
    /** The installation that the user has agreed to. The data of a removed application may fall to another one of its id. */
    installationId: z.string().default(''),
    /** The configuration, encrypted, because it can hold passwords. */
    config: z.json(),
  }),
);

const saveSchema = z.strictObject({
  serverName: z.string(),
  config: z.unknown(),
  agentIds: z.array(z.string()).min(1).max(64),
  enabled: z.boolean().default(true),
});
const removeSchema = z.strictObject({ serverName: z.string() });

interface KnownConnector extends AppConnectorRecord {
  readonly agentIds: readonly string[];
}

interface OpenConnector {
  readonly connector: PrivateAppConnector;
  readonly instance: ConnectorInstance;
  client?: PoolClient;
}

interface Deps {
  readonly scope: LocalIdentityScope;
  /** Holds a folder of data for each application of the identity. */
  readonly dataDirectory: string;
  readonly getSecrets: () => Secrets;
  readonly clients: Pick<
    ApplicationClients,
    'registerIdentityAppServiceClient' | 'unregisterIdentityAppRuntimeClient'
  >;
  readonly environment: Pick<ServerEnvironment, 'fetch' | 'watchdog'>;
  readonly findTools: (clientName: string) => ApplicationTools | undefined;
  readonly findInstalled: (appId: string) => InstalledApp | undefined;
  /** Tests whether exactly this version of the application is installed. */
  readonly isCurrent: (app: InstalledApp) => boolean;
  /** Asks the user whether the agents of the application may use the server. */
  readonly confirm: (app: InstalledApp, config: StoredServerConfig) => Promise<boolean>;
  /** Returns the command-line tools that agents can type in their shell. */
  readonly readHostCliCatalog: () => Promise<readonly HostCliConnector[]>;
  readonly log: CategoryLogger;
}

/** The MCP servers that applications give to their own agents. The user has agreed to each. */
export class AppAgentConnectors {
  readonly #deps: Deps;
  /** By installation. */
  readonly #known = new Map<string, readonly KnownConnector[]>();
  /** The installations that have connectors which could not be decrypted. The user may unlock the keyring later. */
  readonly #unreadable = new Set<string>();
  readonly #changes = new KeyedMutex();
  /** By the name of the client. */
  readonly #open = new Map<string, OpenConnector>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Serves the capability "connectors". */
  readonly serve: AppCapability = async (app, operation, payload) => {
    if (!app.manifest.permissions.includes(AGENT_CONNECTORS_PERMISSION)) {
      const message = `This needs the permission "${AGENT_CONNECTORS_PERMISSION}"`;
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
    switch (operation) {
      case 'list': {
        const known = await this.#read(app);
        return {
          connectors: known.map(({ serverName, enabled, agentIds }) => ({
            serverName,
            enabled,
            agentIds,
          })),
        };
      }
      case 'listCommandLineTools':
        return { tools: await this.#deps.readHostCliCatalog() };
      case 'save':
        return this.#changes.run(app.appId, () => this.#save(app, saveSchema.parse(payload)));
      case 'remove': {
        const { serverName } = removeSchema.parse(payload);
        return this.#changes.run(app.appId, () => this.#write(app, serverName, undefined));
      }
      default: {
        const message = `Unknown request: connectors.${operation}`;
        throw new AgentCapabilityError('OPERATION_NOT_SUPPORTED', message);
      }
    }
  };

  async #save(
    app: InstalledApp,
    { serverName: wanted, config: submitted, agentIds, enabled }: z.infer<typeof saveSchema>,
  ): Promise<null> {
    const bindings = agentIds.map((agentId) =>
      validateAppConnectorBinding({ serverName: wanted, agentId, executionMode: 'mcp' }),
    );
    const { serverName } = bindings[0]!;
    const config = validateAppMcpConnectorConfig(serverName, submitted);
    if (config.authType === 'oauth') {
      const message = 'Agents of applications cannot sign in to a server';
      throw new AgentCapabilityError('INVALID_INPUT', message);
    }
    const known = await this.#read(app);
    const before = known.find((one) => one.serverName === serverName);
    if (!before && known.length >= maxConnectors) {
      throw new AgentCapabilityError('INVALID_INPUT', `At most ${maxConnectors} are possible`);
    }
    const isAgreed = before && canonicalJsonDigest(before.config) === canonicalJsonDigest(config);
    if (!isAgreed && !(await this.#deps.confirm(app, config))) {
      throw new AgentCapabilityError('PERMISSION_DENIED', 'The user has not agreed');
    }
    if (!this.#deps.isCurrent(app)) {
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
    }
    const saved: KnownConnector = {
      serverName,
      type: 'nkapp',
      visibility: 'private',
      enabled,
      config,
      agentIds: bindings.map(({ agentId }) => agentId),
    };
    return this.#write(app, serverName, saved);
  }

  /** Connects what an agent may use, and returns the tools. A server that does not answer is left out. */
  async findTools(
    appId: string,
    agentId: string,
    onFailure?: (failure: AgentConnectorFailure) => void,
  ): Promise<ApplicationTools['tools']> {
    const application = this.#deps.findInstalled(appId);
    if (!application?.manifest.permissions.includes(AGENT_CONNECTORS_PERMISSION)) return [];
    await this.#read(application);
    const readKnown = (): readonly KnownConnector[] =>
      this.#known.get(application.installationId) ?? [];
    const { connectors, source } = createAppConnectorResolver({
      application,
      agentId,
      signal: new AbortController().signal,
      databases: {
        listConnectors: () => readKnown().filter(({ agentIds }) => agentIds.includes(agentId)),
      },
      readCurrent: (serverName) => {
        const current = readKnown().find((one) => one.serverName === serverName);
        if (current) return current;
        throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', 'The connector was removed');
      },
      isApplicationAvailable: () => this.#deps.isCurrent(application),
      isServiceConnector: () => false,
      getHostServerName: (_appId, { serverName }) => serverName,
    });
    const tools = await Promise.all(
      connectors.map(async (record) => {
        const found = source(record);
        if (found.kind !== 'private') return [];
        try {
          return await this.#connect(application, record, found.config);
        } catch (error) {
          const { serverName, type } = record;
          const message = errorMessage(error) || 'The server does not answer';
          const fields = { appId, serverName, error: message };
          this.#deps.log.warn(
            'Failed to connect an agent of an application with its server',
            fields,
          );
          const code = errorCode(error) ?? 'CONNECTION_FAILED';
          onFailure?.({ serverName, type, stage: 'connect', code, message });
          return [];
        }
      }),
    );
    return tools.flat();
  }

  async #connect(
    app: InstalledApp,
    { serverName }: AppConnectorRecord,
    connector: PrivateAppConnector,
  ): Promise<ApplicationTools['tools']> {
    const { name, config } = connector;
    const { scope, environment, dataDirectory, log, findTools } = this.#deps;
    let open = this.#open.get(name);
    if (!open) {
      const files = path.join(dataDirectory, app.appId, 'host', 'connector-files', name);
      const created: OpenConnector = {
        connector,
        instance: new ConnectorInstance({
          scope,
          record: {
            schemaVersion: 1,
            connectorId: name,
            name,
            displayName: `${app.manifest.name}: ${serverName}`,
            source: connector.source,
            enabled: true,
            configRevision: 1,
            config,
          },
          environment: { ...environment, workingDirectory: () => files },
          onChanged: () => this.#publish(created),
          log,
        }),
      };
      open = created;
      this.#open.set(name, created);
    }
    const { instance } = open;
    // A server that has failed is tried again in the background, so that it does not hold up each turn.
    if (instance.status !== 'failed') {
      await withDeadline(connectTimeoutMs, () => instance.connect());
    }
    if (instance.status === 'connected') return findTools(name)?.tools ?? [];
    throw new Error(instance.diagnosticFailure?.message ?? 'The server does not answer');
  }

  /** Shows the gateway the present state of a connector. */
  #publish(open: OpenConnector): void {
    const { scope, clients } = this.#deps;
    const { connector, instance, client: previous } = open;
    const { name, lazyLoadable, runtimePolicy } = connector;
    if (this.#open.get(name) !== open) return;
    const { displayName, status, tools, lastUpdated, diagnosticFailure } = instance;
    const client: PoolClient = {
      name,
      displayName,
      source: 'nkapp',
      status,
      tools,
      lastUpdated,
      ...(diagnosticFailure && { diagnosticFailure }),
      lazyLoadable,
      audience: notGuests,
      runtimePolicy,
      callTool: (...call) => instance.callTool(...call),
      readResource: (...read) => instance.readResource(...read),
    };
    clients.registerIdentityAppServiceClient(scope, client, previous);
    open.client = client;
  }

  /** Ends the connections that their application may no longer use. */
  async closeUnavailable(
    isAvailable = ({ runtimePolicy }: PrivateAppConnector) => runtimePolicy.isAvailable(),
  ): Promise<void> {
    const ended = [...this.#open].filter(([, { connector }]) => !isAvailable(connector));
    await Promise.all(
      ended.map(async ([name, { instance, client }]) => {
        this.#open.delete(name);
        if (client) this.#deps.clients.unregisterIdentityAppRuntimeClient(this.#deps.scope, client);
        await instance.close();
      }),
    );
  }

  dispose(): Promise<void> {
    return this.closeUnavailable(() => false);
  }

  async #read({ appId, installationId }: AppScope): Promise<readonly KnownConnector[]> {
    const known = this.#known.get(installationId);
    if (known && !this.#unreadable.has(installationId)) return known;
    const all = Object.entries(await this.#fileOf(appId).read());
    const stored = Object.fromEntries(
      all.filter(([, one]) => one.installationId === installationId),
    );
    const configs = Object.fromEntries(
      Object.entries(stored).map(([serverName, { config }]) => [serverName, config]),
    );
    const decoded =
      Object.keys(configs).length > 0
        ? safeDecodeParameters(JSON.stringify(configs), this.#deps.getSecrets())
        : {};
    const read = Object.entries(stored).flatMap(([serverName, { enabled, agentIds }]) => {
      const { data: config } = storedServerConfigSchema.safeParse(
        parseJson(decoded[serverName] ?? ''),
      );
      if (!config) return [];
      return {
        serverName,
        type: 'nkapp',
        visibility: 'private',
        enabled,
        agentIds,
        config,
      } as const;
    });
    this.#known.set(installationId, read);
    if (read.length < Object.keys(stored).length) this.#unreadable.add(installationId);
    else this.#unreadable.delete(installationId);
    return read;
  }

  /**
   * Replaces one connector, or removes it if there is no new one. The others stay as they are stored, because they cannot be
   * decrypted while the keyring is locked.
   */
  async #write(
    app: AppScope,
    serverName: string,
    saved: KnownConnector | undefined,
  ): Promise<null> {
    const { appId, installationId } = app;
    const known = await this.#read(app);
    const others = known.filter((one) => one.serverName !== serverName);
    const entry = saved && {
      enabled: saved.enabled,
      agentIds: [...saved.agentIds],
      installationId,
      config: { ...encodeParameter(JSON.stringify(saved.config), this.#deps.getSecrets()) },
    };
    await this.#fileOf(appId).update(({ [serverName]: _before, ...stored }) =>
      entry ? { ...stored, [serverName]: entry } : stored,
    );
    this.#known.set(installationId, saved ? [...others, saved] : others);
    await this.closeUnavailable();
    return null;
  }

  #fileOf(appId: string): JsonStateFile<z.infer<typeof storedSchema>> {
    const file = path.join(this.#deps.dataDirectory, appId, 'host', 'connectors.json');
    return new JsonStateFile({ file, schema: storedSchema, initial: () => ({}) });
  }
}
