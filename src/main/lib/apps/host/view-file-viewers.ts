import type { AppViewerCandidate, FileViewerCatalog } from '#shared/files/file-viewers.ts';
import { CodedError } from '#shared/errors.ts';
import { createAppServerName, createInstallationRevision } from '../constants.ts';
import type { InstalledApp } from './installed-app.ts';

export type ViewFileViewer = Extract<AppViewerCandidate, { target?: 'nkapp-view' }> & {
  readonly target: 'nkapp-view';
};

interface StartupUpdate {
  readonly installationId: string;
  readonly operationId: string;
  /** The versions that it has replaced, by the operation that had stored them. */
  readonly baselines: Map<string, InstalledApp>;
}

interface ViewerDeps {
  readonly listInstalled: () => readonly InstalledApp[];
  /** Changes when another identity becomes active. */
  readonly identityGeneration: number;
}

/** The views of installed applications that open files. */
export class AppFileViewers {
  readonly #deps: ViewerDeps;
  readonly #startupUpdates = new Map<string, StartupUpdate>();

  constructor(deps: ViewerDeps) {
    this.#deps = deps;
  }

  readonly getCatalog = (): FileViewerCatalog => ({ status: 'ready', candidates: this.#list() });

  /** Returns how a view opens files, or undefined if it opens none. */
  projectViewFileViewer(app: InstalledApp, viewId: string): ViewFileViewer | undefined {
    const { appId, installationId, operationId, manifest } = app;
    const view = manifest.capabilities.views?.find(({ id }) => id === viewId);
    const extensions = view?.entrypoints?.flatMap((entrypoint) => entrypoint.extensions) ?? [];
    if (!view || extensions.length === 0) return undefined;
    const revision = createInstallationRevision(operationId);
    return Object.freeze({
      type: 'app',
      target: 'nkapp-view',
      id: `app-view:${encodeURIComponent(appId)}:${encodeURIComponent(viewId)}`,
      title: view.title,
      appTitle: manifest.name,
      ...(manifest.displayName && { appDisplayName: { ...manifest.displayName } }),
      extensions,
      appId,
      viewId,
      serverName: createAppServerName(appId),
      entrypoints: [...(view.entrypoints ?? [])],
      ...(view.fileLifecycle && { fileLifecycle: view.fileLifecycle }),
      installationId,
      installationRevision: revision,
      packageRevision: operationId,
      identityGeneration: this.#deps.identityGeneration,
      runtimeRevision: revision,
    });
  }

  /** Returns the viewer as it is installed now. Throws if it has changed. */
  requireViewFileViewer(viewer: AppViewerCandidate): ViewFileViewer {
    const current = this.#find(viewer);
    if (current && isSameViewer(current, viewer)) return current;
    throw new CodedError('NKAPP_FILE_VIEWER_UNAVAILABLE');
  }

  /** Takes note that an application was replaced before its open files could be restored. */
  recordStartupUpdate(baseline: InstalledApp, app: InstalledApp): void {
    const { appId, installationId, operationId } = app;
    const isUpdate =
      baseline.appId === appId &&
      baseline.installationId === installationId &&
      baseline.operationId !== operationId;
    if (!isUpdate) throw new Error('Invalid startup update lineage');
    let update = this.#startupUpdates.get(appId);
    if (update?.operationId !== operationId) {
      update = { installationId, operationId, baselines: new Map() };
      this.#startupUpdates.set(appId, update);
    }
    update.baselines.set(baseline.operationId, baseline);
  }

  forget(appId: string): void {
    this.#startupUpdates.delete(appId);
  }

  /** Returns the viewer for a file that was open before the restart, perhaps in an older version. */
  resolveRestoredViewFileViewer(restored: AppViewerCandidate): ViewFileViewer {
    const current = this.#find(restored);
    if (
      current &&
      (isSameViewer(current, restored) || this.isStartupUpdatedFileViewer(current, restored))
    ) {
      return current;
    }
    throw new CodedError('NKAPP_FILE_VIEWER_UNAVAILABLE');
  }

  isStartupUpdatedFileViewer(current: ViewFileViewer, restored: AppViewerCandidate): boolean {
    const update = this.#startupUpdates.get(current.appId);
    const baseline = update?.baselines.get(restored.packageRevision);
    return (
      restored.target === 'nkapp-view' &&
      current.id === restored.id &&
      current.appId === restored.appId &&
      current.viewId === restored.viewId &&
      current.serverName === restored.serverName &&
      current.identityGeneration === this.#deps.identityGeneration &&
      current.installationId === update?.installationId &&
      current.packageRevision === update.operationId &&
      restored.installationId === baseline?.installationId &&
      restored.installationRevision === createInstallationRevision(baseline.operationId)
    );
  }

  #find(viewer: AppViewerCandidate): ViewFileViewer | undefined {
    return this.#list().find(({ id }) => id === viewer.id);
  }

  #list(): ViewFileViewer[] {
    return this.#deps
      .listInstalled()
      .flatMap((app) =>
        (app.manifest.capabilities.views ?? []).flatMap(
          ({ id }) => this.projectViewFileViewer(app, id) ?? [],
        ),
      );
  }
}

function isSameViewer(current: ViewFileViewer, viewer: AppViewerCandidate): boolean {
  return (
    viewer.target === 'nkapp-view' &&
    viewer.viewId === current.viewId &&
    viewer.installationId === current.installationId &&
    viewer.installationRevision === current.installationRevision &&
    viewer.packageRevision === current.packageRevision &&
    viewer.identityGeneration === current.identityGeneration
  );
}
