import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import type { AppCapability } from '../host/runtime-source.ts';
import {
  captureCurrentHostIdentityLease,
  type HostIdentityLease,
} from '../identity/host-identity.ts';
import type { AppLogStore } from '../logs/app-log-store.ts';
import { acceptOpenedPackages } from '../market/opened-packages.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { nameInstalledApp, nkappInstalledDeskComponentCatalog } from '../views/app-catalogs.ts';
import { type AppViews, getAppViews } from '../views/app-views.ts';
import { createAppBuildServices, getAppBuildJobs } from './app-builds.ts';
import { AppBuildJobs } from './build-jobs.ts';
import { createInstallAppTool } from './install-app-tool.ts';
import { type CallPlace, createBuildCapability } from './build-capability.ts';
import { AppBuildError } from './errors.ts';
import type { InstalledPackage } from './installation-bridge.ts';

interface Options {
  readonly lease: HostIdentityLease;
  readonly logs: AppLogStore;
  readonly listInstalled: () => Promise<readonly InstalledPackage[]>;
}

/** Lets the user's agent offer applications that it has written, until disposed. */
export function startInstallAppTool(): Dispose {
  let current: { root: string; jobs: AppBuildJobs } | undefined;
  const tool = createInstallAppTool({
    getJobs() {
      const lease = captureCurrentHostIdentityLease();
      if (current?.root !== lease.root) {
        void current?.jobs.dispose();
        const services = createAppBuildServices(lease, nkappInstalledDeskComponentCatalog);
        const owner = { appId: 'agent', installationId: 'agent' };
        const jobs = new AppBuildJobs(services.jobsDirectory, owner, services.builder);
        current = { root: lease.root, jobs };
      }
      return current.jobs;
    },
    offerPackage: (file) => offerPackage(file, captureCurrentHostIdentityLease().root),
  });
  const unregister = BuiltinToolRegistry.getInstance().registerTool(tool);
  return () => {
    unregister();
    void current?.jobs.dispose();
  };
}

async function offerPackage(file: string, directory: string, offeredBy?: string): Promise<void> {
  if ((await acceptOpenedPackages([file], directory, 'build', offeredBy)) === 0) return;
  const message = 'Too many packages wait for the user';
  throw new AppBuildError('APP_BUILD_UNAVAILABLE', message);
}

/** Serves the builds of applications for the identity of the lease. */
export function serveBuilds({ lease, logs, listInstalled }: Options): AppCapability {
  let serve: ReturnType<typeof createBuildCapability> | undefined;
  return (app, ...call) => {
    serve ??= createServer();
    return serve(app, ...call);
  };

  function createServer(): ReturnType<typeof createBuildCapability> {
    const services = createAppBuildServices(lease, nkappInstalledDeskComponentCatalog);
    const views = getAppViews();
    return createBuildCapability({
      getJobs: (owner) => getAppBuildJobs(owner, services),
      listInstalled,
      offerPackage: (file, appId) => offerPackage(file, lease.root, nameOf(appId)),
      views: {
        registry: views.registry,
        mounts: views.mounts,
        findPlace: (app, context) => findPlace(views, app, context),
        open: ({ appId }, viewId, { subChatId, webContentsId }, { signal, deadlineAt }) =>
          views.mounts.openForSession(
            appId,
            { kind: 'native', sessionId: subChatId },
            { viewId },
            { signal, deadlineAt },
            { assertCurrent: lease.assertCurrent, webContentsId },
          ),
      },
      logs,
      log: createCategoryLogger('AppBuilds'),
    });
  }
}

function nameOf(appId: string): string {
  const { entries } = nkappInstalledDeskComponentCatalog.read();
  const app = entries.find((entry) => entry.appId === appId);
  return app ? nameInstalledApp(appId, app) : appId;
}

/** The host has said in the context which view or conversation the call serves. */
function findPlace(
  { registry }: AppViews,
  app: AppScope,
  { trustedContext = {} }: CapabilityContext,
): CallPlace | undefined {
  const { view, mainSession, chat } = trustedContext;
  const subChatId = [mainSession, chat].map((one) => isRecord(one) && one.id).find(Boolean);
  const routeId = isRecord(view) ? view.routeId : undefined;
  const record = registry
    .list(app)
    .find(({ origin }) => origin && (routeId === undefined || origin.routeId === routeId));
  if (typeof subChatId !== 'string' || !record) return undefined;
  const { viewInstanceId } = record.context;
  return {
    subChatId,
    webContentsId: record.webContentsId,
    owner: { appId: app.appId, installationId: app.installationId, viewInstanceId },
  };
}
