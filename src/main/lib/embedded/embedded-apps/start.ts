import path from 'node:path';
import { createAccountGuest, getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getExternalLinkOpener } from '#main/lib/in-app-browser/links/open-external.ts';
import { signInGuest } from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import {
  getDynamicEmbeddedAppState,
  onDynamicEmbeddedAppConfigChanged,
} from '#main/lib/remote-config/client-config/adapters/embedded-apps.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { createBridgeInvokeTracker } from '#shared/market-bridge/invoke-tracker.ts';
import { mapBuiltinConnectorStatesToBridgeItems } from '#shared/mcp/connector-bridge/builtin-connectors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import { AppBundles } from './bundles/app-bundles.ts';
import {
  createEmbeddedAppSecrets,
  createIdentityBridgeStorage,
  embeddedAppsDirectory,
} from './bundles/app-storage.ts';
import { createHostMethods } from './bundles/host-methods.ts';
import { activateNativeBundle } from './bundles/native-bundle.ts';
import { EmbeddedApps } from './embedded-apps.ts';
import { createResourceMethods } from './resources/resource-methods.ts';
import { getWorkbenchNotices } from './resources/workbench-notices.ts';

const log = createCategoryLogger('EmbeddedApps');

let embeddedApps: EmbeddedApps | undefined;

/** Returns the web applications of the window. The service is created when a page first asks for it. */
export function getEmbeddedApps(): EmbeddedApps {
  return (embeddedApps ??= createApplicationApps());
}

function createApplicationApps(): EmbeddedApps {
  return new EmbeddedApps({
    guests: {
      session: (partition) => getShell().guests.session(partition),
      async create(options) {
        const guest = await createAccountGuest(options);
        await signInGuest(guest, captureLocalIdentityScope().identityKey);
        return guest;
      },
    },
    accounts: getAuthManagerV2(),
    readConfigs: () => getDynamicEmbeddedAppState().configs,
    onConfigsChanged: onDynamicEmbeddedAppConfigChanged,
    bundles: new AppBundles({
      root: () => path.join(embeddedAppsDirectory(), 'bundles'),
      fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
      track: (event) => trackingService.track(event),
      log,
    }),
    connectors: {
      onSnapshot: (listener) =>
        getMcpRuntime().service.snapshots.subscribe(captureLocalIdentityScope(), listener),
      onBuiltinChanged: (listener) => getMcpRuntime().service.onChanged(listener),
      listBuiltin: async () =>
        mapBuiltinConnectorStatesToBridgeItems(await getRecommended().listNativeConnectorGroups()),
    },
    createHandlers: (config, lease, pages) => ({
      ...createResourceMethods({ route: config.route, lease, ...pages }),
      ...lease.run(() => createHostMethods(config)),
    }),
    onClosed: (route) => getWorkbenchNotices().withdrawQuestions(route),
    activateNativeBundle: ({ route, permissions }, options) =>
      activateNativeBundle({
        ...options,
        embeddedAppId: route,
        permissions,
        isTrusted: AppProfile.policy.flag('embeddedApps.trustedNativeEnabled'),
        openExternal: openOutside,
        storage: createIdentityBridgeStorage(route),
        secrets: createEmbeddedAppSecrets(route),
        log,
      }),
    openExternal(url) {
      openOutside(url).catch((error: unknown) => {
        const about = { error: errorMessage(error) };
        log.warn('Failed to open a link of an embedded application', about);
      });
    },
    chooseDownloadPath(host, name) {
      const { dialogs, windows } = getShell();
      const window = windows.all().find(({ page }) => page === host) ?? null;
      return dialogs.save(window, { name, start: getDownloadsDirectory() });
    },
    report: createBridgeInvokeTracker('embedded-app', (event) =>
      trackingService.track({ ...event }),
    ),
    log,
  });
}

async function openOutside(url: string): Promise<void> {
  if (!isHttpUrl(url) && !/^mailto:/i.test(url)) throw new CodedError('ADDRESS_REFUSED');
  await getExternalLinkOpener().openResolvedExternal(url);
}
