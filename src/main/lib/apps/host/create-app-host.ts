import { getShell } from '#main/lib/desktop/shell.ts';
import type { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { APP_SERVICE_ID, createInstalledOwnerId } from '../constants.ts';
import { AppSettings } from '../settings/app-settings.ts';
import { AppConnectorHost, toAppConnectorResource } from './app-connector-host.ts';
import { type AppHostDeps, AppHostService } from './app-host-service.ts';
import type { AppCapability } from './runtime-source.ts';

interface Deps extends AppHostDeps {
  readonly clients: ApplicationClients;
  readonly getSecrets?: () => Secrets;
}

export interface AppHost {
  readonly service: AppHostService;
  readonly connectors: AppConnectorHost;
  readonly settings: AppSettings;
  readonly stop: AsyncDispose;
}

/** Assembles the host of installed applications and the connectors that run in them. */
export function createAppHost(deps: Deps): AppHost {
  const target = { kind: 'service', serviceId: APP_SERVICE_ID } as const;
  const report = (error: unknown): void => {
    deps.log.warn('Failed to connect the service of an application', { error });
  };
  const settings = new AppSettings({
    dataDirectory: deps.dataDirectory,
    getSecrets: deps.getSecrets ?? (() => getShell().secrets),
    onChanged: (appId, values) => service.announce(appId, 'runtime.settings.changed', values),
  });
  const service = new AppHostService({
    ...deps,
    capabilities: new Map<string, AppCapability>([
      ['settings', (app, operation) => settings.handle(app, operation)],
      ...(deps.capabilities ?? []),
      [
        'mcp',
        (_app, operation, payload, context) => {
          if (operation === 'register') return connectors.registerServer(context, payload);
          throw new AgentCapabilityError('INVALID_REQUEST', `Unknown request: mcp.${operation}`);
        },
      ],
    ]),
  });
  /** A service whose tools are not in the Tool Catalog has an MCP server of its own. */
  const listResources = () =>
    service.listInstalled().flatMap((app) => {
      const tools = service.findComponent(app.appId)?.description.tools ?? [];
      const isServer =
        app.manifest.runtime.service !== undefined &&
        !tools.some(({ owner }) => owner.kind === 'service');
      return isServer ? [toAppConnectorResource({ ...app, name: app.manifest.name })] : [];
    });
  const connectors = new AppConnectorHost({
    scope: deps.scope,
    clients: deps.clients,
    resources: {
      entries: listResources,
      isAvailable: ({ appId, installationId }) =>
        service.findInstalled(appId)?.installationId === installationId,
    },
    invoke: (appId, operation, payload, options) =>
      service.invokeRunning(appId, target, operation, payload, options),
    activateRuntime: (request, signal) => service.prepareConnectorRuntime(request, signal),
    report,
  });

  // Only the server itself knows its tools, so it has to run once.
  service.onChanged(() => void connectors.preparePublicConnectors());
  service.onRuntimeChanged(({ app, isRunning }) => {
    const ownerId = createInstalledOwnerId(app.appId);
    if (isRunning) connectors.startOwner(ownerId, app);
    else connectors.cleanupOwner(ownerId);
  });
  service.onWorkerEvent(({ event }) => {
    if (!('identity' in event) || event.identity.role !== 'service') return;
    const { identity, type } = event;
    if (type === 'worker.exit') connectors.invalidateService(identity);
    // The first start is part of the preparation itself.
    if (type !== 'worker.ready' || identity.generation === 1) return;
    const resource = listResources().find(({ appId }) => appId === identity.appId);
    if (resource) connectors.prepare(resource).catch(report);
  });
  return {
    service,
    connectors,
    settings,
    stop: () => service.shutdownOnce('mcp-app-runtimes-shutdown'),
  };
}
