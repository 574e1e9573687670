import { existsSync } from 'node:fs';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { readHostCliCatalog } from '#main/lib/cli-connectors/tools.ts';
import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { AsyncDispose, DisposableStore } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createAgentEnvironment } from './agent-environment.ts';
import { serveBuilds } from './build/start.ts';
import { agentCapabilityNames, connectAgents } from './agents/runtime/connect-agents.ts';
import type { AgentEnvironment } from './agents/runtime/environment.ts';
import { connectActivities } from './capabilities/connect-activities.ts';
import { createConfigurationCapability } from './configuration/start.ts';
import { confirmConnector } from './confirmations.ts';
import { connectFileViewers, connectViews } from './connect-views.ts';
import {
  APP_DATA_DIRECTORY,
  APP_INSTALLATION_DIRECTORY,
  APP_STATE_DIRECTORY,
  APP_UPDATE_DIRECTORY,
  createAppViewHost,
} from './constants.ts';
import { registerUsualAgent } from './agents/policy/usual-agent.ts';
import { AppAgentConnectors } from './host/agent-connectors.ts';
import { AppDebugger } from './host/app-debugger.ts';
import { createAppHost } from './host/create-app-host.ts';
import { AppPackageManagementBinding, createPackageCapability } from './host/package-management.ts';
import type { AppCapability } from './host/runtime-source.ts';
import { createCapabilities } from './host-capabilities.ts';
import {
  captureCurrentHostIdentityLease,
  type HostIdentityLease,
  nkappAccessForIdentity,
  runWithHostIdentityLease,
  waitForNkappIdentity,
} from './identity/host-identity.ts';
import { AppLogStore } from './logs/app-log-store.ts';
import { AppLogWriter } from './logs/app-log-writer.ts';
import { endBundleInstall, onAppsNeeded } from './market/apps-platform.ts';
import { startAppAutoUpdates } from './market/auto-updates/start-auto-updates.ts';
import { connectInstalledApps } from './market/connect-installed-apps.ts';
import { getNkappAdmission, isNkappAdmissionEnabled } from './market/platform-gate.ts';
import type { ManagementItem } from './packages/lifecycle/catalogs.ts';
import { assertRuntimeCompatibility } from './packages/lifecycle/compatibility.ts';
import { AppPackageLifecycle } from './packages/lifecycle/package-lifecycle.ts';
import { getOpenPlatform } from './open-platform/open-platform.ts';
import { getDeviceSigningKeys, verifyPackageOrigin } from './packages/signatures/device-origin.ts';
import { followRevocations } from './packages/signatures/follow-revocations.ts';
import { resolveTrustLevel } from './packages/signatures/origin-verification.ts';
import {
  managedSkillsRecordSchema,
  resolveManagedSkillSources,
} from './packages/skills/managed-skills.ts';
import { AppPackageManager } from './packages/store/package-manager.ts';
import type { AppHostOptions } from './runtime/app-host-process.ts';
import { resolveAppRuntimeBootstrapPaths } from './runtime/bootstrap-paths.ts';
import { resolveRuntimePolicy } from './runtime/placement/runtime-policy.ts';
import { type AppSettings, connectAppSettings } from './settings/app-settings.ts';
import { connectAppSurfaces } from './surfaces/app-surfaces.ts';
import { nkappInstalledDeskComponentCatalog, nkappSidebarCatalog } from './views/app-catalogs.ts';
import { getAppViews } from './views/app-views.ts';
import { getHostOperations } from './views/operations/host-operations.ts';

const log = createCategoryLogger('Applications');

/** Starts the applications of whoever is signed in. Their code starts when something uses it. */
export function startApplications(): AsyncDispose {
  const stopFollowing = followIdentity({
    accounts: getAuthManagerV2(),
    log,
    async activate(scope, ending) {
      const lease = captureCurrentHostIdentityLease();
      const hasStore = existsSync(path.join(lease.root, APP_INSTALLATION_DIRECTORY));
      ending.add(markCatalogsPending);
      let isOver = false;
      ending.add(() => void (isOver = true));
      let opened: Promise<void> | undefined;
      const open = (): Promise<void> =>
        (opened ??= runWithHostIdentityLease(lease, () =>
          openForIdentity(scope, lease, ending),
        ).catch((error: unknown) => {
          const fields = { stage: 'open', error: errorMessage(error) };
          if (!isOver) log.error('NKAPP Host initialization failed', fields);
          throw error;
        }));
      // The screens need the store, which is created only for those who look at them.
      ending.add(
        onAppsNeeded(() => {
          open().catch(() => (opened = undefined));
        }),
      );
      if (hasStore) {
        await open();
      } else {
        nkappInstalledDeskComponentCatalog.publish([]);
        nkappSidebarCatalog.publish([]);
      }
    },
  });
  return async () => {
    endBundleInstall();
    await stopFollowing();
  };
}

async function openForIdentity(
  scope: LocalIdentityScope,
  lease: HostIdentityLease,
  ending: DisposableStore,
): Promise<void> {
  const obstacle = await findConfinementObstacle();
  if (obstacle !== undefined) {
    log.warn('Applications cannot run on this computer', { obstacle });
    nkappInstalledDeskComponentCatalog.markUnsupported();
    nkappSidebarCatalog.markUnsupported();
  }
  const admission = getNkappAdmission();
  const access = nkappAccessForIdentity(lease, {
    readRule: (appId) => AppProfile.policy.nkappAccess()?.[appId],
    frameworkEnabled: () => obstacle === undefined && admission.read().state === 'enabled',
    userAppsEnabled: () => admission.read().userAppsEnabled,
    isHostIntegrationApp: () => false,
    assertHostIntegrationInstallation() {},
  });
  const clients = getMcpRuntime().pool.applications;
  const hostProcessOptions = findAppHostPrograms();
  const agents = createAgentEnvironment(scope);
  const options = { scope, lease, clients, hostProcessOptions, access, agents };
  const { lifecycle, packageStore, service } = await openApplications(options, ending);
  // The service may decide later whether the identity may use applications.
  const reconcile = (): void => {
    lifecycle.reconcile().catch((error: unknown) => {
      log.warn('Failed to follow the access to applications', { error: errorMessage(error) });
    });
  };
  ending.add(admission.subscribe(reconcile));
  ending.add(
    followRevocations({ keys: getDeviceSigningKeys(), packageStore, onWithdrawn: reconcile, log }),
  );
  const verifyOrigin = verifyPackageOrigin;
  const endApplication = (app: ManagementItem): void => {
    const { appId, installationId, operationId } = app;
    getAppViews().disconnect(app);
    service
      .revokeInstallationAuthorization(appId, installationId, operationId)
      .catch((error: unknown) => {
        log.warn('Failed to end an application', { appId, error: errorMessage(error) });
      });
  };
  const platformHost = { lifecycle, verifyOrigin, assertRuntimeCompatibility, endApplication };
  ending.add(getOpenPlatform().connectHost(platformHost));
}

function findAppHostPrograms(): AppHostOptions {
  return resolveAppRuntimeBootstrapPaths(path.join(applicationDirectory(), 'dist'), process.env, {
    nodeExecPath: process.execPath,
    executableDirectories: [],
  });
}

interface OpenOptions {
  readonly scope: LocalIdentityScope;
  readonly lease: HostIdentityLease;
  readonly clients: ApplicationClients;
  readonly hostProcessOptions: AppHostOptions;
  readonly access: Pick<ReturnType<typeof nkappAccessForIdentity>, 'read' | 'assertInstalled'>;
  readonly agents: AgentEnvironment;
}

/** Opens the applications of an identity until `ending` is disposed. */
export async function openApplications(
  { scope, lease, clients, hostProcessOptions, access, agents: environment }: OpenOptions,
  ending: DisposableStore,
) {
  const { root } = lease;
  const dataDirectory = path.join(root, APP_DATA_DIRECTORY);
  const logs = new AppLogStore(dataDirectory);
  const logWriter = new AppLogWriter(logs);
  let configuration: ReturnType<typeof createConfigurationCapability> | undefined;
  ending.add(() => configuration?.dispose());
  const serveConfiguration: AppCapability = (app, ...call) => {
    configuration ??= createConfigurationCapability({
      isCurrent: (installed) => host.service.isCurrent(installed),
      readTrustLevel: ({ appId, originVerification }) =>
        resolveTrustLevel(appId, originVerification),
    });
    return configuration.serve(app, ...call);
  };
  const capabilities = createCapabilities(logs)
    .set('configuration', serveConfiguration)
    .set('builds', serveBuilds({ lease, logs, listInstalled: () => packageStore.list() }));
  const management = new AppPackageManagementBinding();
  const managePackages = createPackageCapability({
    binding: management,
    identityKey: scope.identityKey,
    isCurrent: (app) => host.service.isCurrent(app),
  });
  capabilities.set('packages', managePackages);
  const activities = connectActivities(lease);
  ending.add(() => activities.dispose());
  capabilities.set('activities', activities.serve);
  capabilities.set('connectors', (...call) => connectors.serve(...call));
  capabilities.set('surfaces', (...call) => surfaces.serve(...call));
  for (const name of agentCapabilityNames) {
    capabilities.set(name, (...call) => agents.serve(name, ...call));
  }
  const host = createAppHost({
    scope,
    dataDirectory,
    clients,
    hostProcessOptions,
    viewHost: createAppViewHost,
    runtimePolicy: resolveRuntimePolicy({
      composition: AppProfile.policy.nkappRuntimeComposition(),
      threadCompatibleAppIds: AppProfile.policy.threadCompatibleNkappIds(),
    }),
    createTrackingProof: (app) => {
      const trustLevel = resolveTrustLevel(app.appId, app.originVerification);
      return trustLevel === 'public' ? undefined : getHostOperations().tracking.createProof(app);
    },
    assertMayRun: (app, signal) =>
      runWithHostIdentityLease(lease, () => getOpenPlatform().launches.assertMayRun(app, signal)),
    hasOpenViews: (app) =>
      getAppViews()
        .registry.list(app)
        .some(({ origin }) => origin),
    runtimeLogSink: logWriter,
    writePageLog: (app, line) => {
      logWriter.writePage(app, line).catch((error: unknown) => {
        log.warn('Failed to write the log of a page', { appId: app.appId, error });
      });
    },
    capabilities,
    captureSession: (...call) => agents.captureSession(...call),
    agents: {
      revokeQueuedInputs: (appId) => agents.revokeQueuedInputs(appId),
      removeMainAgent: (app) => agents.removeMainAgent(app),
    },
    listManagedSkills: ({ packageRoot, managedSkills }) =>
      resolveManagedSkillSources(packageRoot, managedSkillsRecordSchema.parse(managedSkills)),
    log,
  });
  const connectors = new AppAgentConnectors({
    scope,
    dataDirectory,
    getSecrets: () => getShell().secrets,
    clients,
    environment: {
      fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
      watchdog: orphanWatchdog,
    },
    findTools: environment.findApplicationTools,
    findInstalled: (appId) => host.service.findInstalled(appId),
    isCurrent: (app) => host.service.isCurrent(app),
    confirm: confirmConnector,
    readHostCliCatalog: () => runWithChatIdentityScope(scope, readHostCliCatalog),
    log,
  });
  ending.add(host.service.onChanged(() => void connectors.closeUnavailable()));
  ending.add(() => connectors.dispose());
  const agents = connectAgents({
    host: host.service,
    lease,
    dataDirectory,
    environment: {
      ...environment,
      findConnectorTools: (appId, agentId) => connectors.findTools(appId, agentId),
    },
    async authorize({ appId }, options) {
      await runWithHostIdentityLease(lease, () =>
        getOpenPlatform().launches.assertInstalledAppCanLaunch(appId, options),
      );
      return options.assertCurrent;
    },
    log,
  });
  const surfaces = connectAppSurfaces({
    host: host.service,
    identity: scope,
    dataDirectory,
    windows: windowManager,
    screens: getShell().screens,
    activities,
    log,
  });
  ending.add(surfaces.dispose);
  ending.add(agents.dispose);
  deeplinkRoutes.appLinks = agents.links;
  ending.add(() => {
    if (deeplinkRoutes.appLinks === agents.links) deeplinkRoutes.appLinks = undefined;
  });
  ending.add(host.stop);
  const debuggers = new AppDebugger({
    host: host.service,
    openDevTools: (url) => getShell().app.openDevToolsWindow(url),
  });
  const packageStore = new AppPackageManager({
    rootDir: path.join(root, APP_INSTALLATION_DIRECTORY),
    dataRoot: dataDirectory,
    logger: log,
  });
  const updates = startAppAutoUpdates({
    readInstalled: () => lifecycle.managementSnapshot.items,
    assertRuntimeCompatibility,
  });
  const updateDirectory = path.join(root, APP_UPDATE_DIRECTORY);
  const lifecycle: AppPackageLifecycle<AppSettings> = new AppPackageLifecycle({
    packageStore,
    runtime: host.service,
    settings: host.settings,
    logger: log,
    stateDirectory: path.join(root, APP_STATE_DIRECTORY),
    installedCatalog: nkappInstalledDeskComponentCatalog,
    sidebarCatalog: nkappSidebarCatalog,
    access: access.read,
    assertInstalledAccess: access.assertInstalled,
    waitForAuthorization: (signal) => waitForNkappIdentity(lease, signal),
    isPlatformEnabled: isNkappAdmissionEnabled,
    installStartupUpdates: async () =>
      (await updates?.applyStartupUpdates({
        directory: updateDirectory,
        install: (file, options) => packageStore.install(file, options),
      })) ?? [],
  });
  ending.add(() => lifecycle.stop('identity-left'));
  ending.add(connectViews(host.service, lease));
  ending.add(connectFileViewers(host.service));
  ending.add(
    connectInstalledApps({
      lifecycle,
      packageStore,
      management,
      root,
      assertRuntimeCompatibility,
      debug: (appId) => debuggers.open(appId),
    }),
  );
  ending.add(connectAppSettings(lifecycle));
  ending.add(
    registerUsualAgent(environment.chats.extensions, {
      listApps: () => lifecycle.managementSnapshot.items,
      readManagedSkills: host.service.readManagedSkillSource,
      listSharedSkills: agents.listSharedSkills,
    }),
  );
  await lifecycle.initialize();
  ending.add(agents.startSchedules(lifecycle));
  agents.resumeWaiting();
  if (updates) ending.add(updates.bind({ directory: updateDirectory }));
  return { ...host, lifecycle, packageStore };
}

function markCatalogsPending(): void {
  nkappInstalledDeskComponentCatalog.markPending();
  nkappSidebarCatalog.markPending();
}
