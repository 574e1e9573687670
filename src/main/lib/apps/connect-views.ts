import { getShell } from '#main/lib/desktop/shell.ts';
import { addFileViewerSource } from '#main/lib/mcp/file-viewer-catalog.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { createAppViewContainerId } from '#shared/apps/views.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { AppHostService } from './host/app-host-service.ts';
import type { InstalledApp } from './host/installed-app.ts';
import {
  captureCurrentHostIdentityLease,
  type HostIdentityLease,
  runWithHostIdentityLease,
} from './identity/host-identity.ts';
import { getNkappAdmission, isNkappAdmissionEnabled } from './market/platform-gate.ts';
import { getOpenPlatform } from './open-platform/open-platform.ts';
import { resolveTrustLevel } from './packages/signatures/origin-verification.ts';
import { getAppViews, provideAppViewHost } from './views/app-views.ts';
import { startFileViewers } from './views/files/file-viewer-runtime.ts';
import { getHostOperations } from './views/operations/host-operations.ts';
import { listUiIntrinsics } from './views/operations/view-operations.ts';
import { startNkappConnectionStage } from './views/view-diagnostics.ts';
import { resolveZrvSsoViewDeclaration } from './views/view-documents.ts';

/** Serves the views of the applications, and tells the windows which there are. */
export function connectViews(service: AppHostService, lease: HostIdentityLease): Dispose {
  const views = getAppViews();
  let connected = new Map<string, InstalledApp>();
  const disposals = [
    provideAppViewHost({
      readViewResource: service.readViewResource,
      startMain: (installation) => service.startMain(installation),
      invokeMain: ({ appId }, ...call) => service.invokeRunning(appId, { kind: 'main' }, ...call),
      readRuntimeDescription: (appId) => service.findComponent(appId)?.description,
      readViewRights(appId) {
        const app = service.findInstalled(appId);
        if (!app) return undefined;
        const { manifest, originVerification } = app;
        const trustLevel = resolveTrustLevel(appId, originVerification);
        const { catalog } = getHostOperations().operations;
        const uiCapabilities = listUiIntrinsics(manifest, trustLevel, catalog);
        return { appVersion: manifest.version, trustLevel, uiCapabilities };
      },
      listSignOnOrigins(appId, viewId) {
        const app = service.findInstalled(appId);
        const view = app?.manifest.capabilities.views?.find(({ id }) => id === viewId);
        if (!app || !view) return [];
        const sdkProfile = resolveTrustLevel(appId, app.originVerification);
        return resolveZrvSsoViewDeclaration({ ...view, viewId, sdkProfile });
      },
      async readHome(appId, environment, signal) {
        const callbacks = service.findComponent(appId)?.description.definitionCallbacks;
        if (!callbacks?.provideHome) return undefined;
        const target = { kind: 'definition' } as const;
        const payload = { input: environment };
        return service.invokeInstalled(appId, target, 'provideHome', payload, { signal });
      },
      async assertInstalledAppCanLaunch(appId, options) {
        options.signal?.throwIfAborted();
        service.assertUserEntry(appId);
        await runWithHostIdentityLease(lease, () =>
          getOpenPlatform().launches.assertInstalledAppCanLaunch(appId, options),
        );
        options.assertCurrent?.();
      },
      authorizationCodes: {
        register: (document) => getOpenPlatform().registerDocument(document),
        answer: (...request) =>
          runWithHostIdentityLease(lease, () => getOpenPlatform().codes.handle(...request)),
        forget: (...document) => getOpenPlatform().codes.abortAuthorizationRequests(...document),
      },
      assertAdmitted() {
        if (isNkappAdmissionEnabled()) return;
        const message = 'Applications are switched off for this account';
        throw new AgentCapabilityError('PERMISSION_DENIED', message);
      },
    }),
    service.onWorkerEvent(({ event }) => {
      if (event.type !== 'worker.exit' || event.identity.role !== 'app') return;
      views.mainStopped(event.identity);
    }),
    service.onChanged(() => {
      for (const app of connected.values()) if (!service.isCurrent(app)) views.disconnect(app);
      connected = new Map(service.listInstalled().map((app) => [app.appId, app]));
    }),
  ];
  return () => disposeAll(disposals);
}

/** Lets applications show files, and tells the windows which files they show. */
export function connectFileViewers(service: AppHostService): Dispose {
  const views = getAppViews();
  const { fileViewers } = service;
  const disposals = [
    startFileViewers({
      registry: views.registry,
      project: (scope, mountId) => views.mounts.project(scope, mountId),
      createContainerId: ({ appId, viewId, installationRevision }) =>
        createAppViewContainerId(appId, viewId, installationRevision),
      captureIdentity: captureCurrentHostIdentityLease,
      enabled: isNkappAdmissionEnabled,
      isWindowCurrent: (id) =>
        getShell()
          .windows.all()
          .some(({ page }) => page.id === id),
      requireCandidate: (candidate) => fileViewers.requireViewFileViewer(candidate),
      restoreCandidate: (candidate) => fileViewers.resolveRestoredViewFileViewer(candidate),
      findToolCandidate: fileViewers.findToolFileViewer,
      startCandidate: async (candidate) => {
        await service.startMain(candidate);
        return { success: true };
      },
      publishMetadata: (origin, metadata) => views.emitTo(origin, 'ui.file.opened', metadata),
      closeView: async (scope, { mountId, routeId }, request) =>
        views.requireBridge(scope).closeView(mountId, routeId, request),
      observeClose: async (scope, { mountId, routeId }) =>
        views.requireBridge(scope).requireCloseResult(mountId, routeId),
      subscribeAdmission: getNkappAdmission().subscribe,
      startStage: startNkappConnectionStage,
    }),
    addFileViewerSource(fileViewers.getCatalog),
  ];
  return () => disposeAll(disposals);
}
