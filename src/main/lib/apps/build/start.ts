import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { isRecord } from '#shared/json.ts';
import type { AppCapability } from '../host/runtime-source.ts';
import type { HostIdentityLease } from '../identity/host-identity.ts';
import type { AppLogStore } from '../logs/app-log-store.ts';
import { acceptOpenedPackages } from '../market/opened-packages.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { nkappInstalledDeskComponentCatalog } from '../views/app-catalogs.ts';
import { type AppViews, getAppViews } from '../views/app-views.ts';
import { createAppBuildServices, getAppBuildJobs } from './app-builds.ts';
import { type CallPlace, createBuildCapability } from './build-capability.ts';
import { AppBuildError } from './errors.ts';
import type { InstalledPackage } from './installation-bridge.ts';

interface Options {
  readonly lease: HostIdentityLease;
  readonly logs: AppLogStore;
  readonly listInstalled: () => Promise<readonly InstalledPackage[]>;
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
      async offerPackage(file) {
        const overflow = await acceptOpenedPackages([file], lease.root, 'build');
        if (overflow === 0) return;
        const message = 'Too many packages wait for the user';
        throw new AppBuildError('APP_BUILD_UNAVAILABLE', message);
      },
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
