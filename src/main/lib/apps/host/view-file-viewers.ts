import type { FileEntrypoint } from '#shared/apps/manifest.ts';
import type { AppTool } from '#shared/apps/tool-catalog.ts';
import type { AppViewerCandidate, FileViewerCatalog } from '#shared/files/file-viewers.ts';
import { CodedError } from '#shared/errors.ts';
import { createAppServerName, createInstallationRevision } from '../constants.ts';
import { readFileEntrypoints } from '../packages/manifest/tool-metadata.ts';
import type { AppDeskComponentRuntime } from './desk-component-runtime.ts';
import type { InstalledApp } from './installed-app.ts';

export type ViewFileViewer = Extract<AppViewerCandidate, { target?: 'nkapp-view' }> & {
  readonly target: 'nkapp-view';
};

/** A tool that opens files. A page shows its result. */
type ToolFileViewer = Extract<AppViewerCandidate, { toolName: string }> & {
  readonly entrypoints: readonly FileEntrypoint[];
};

interface StartupUpdate {
  readonly installationId: string;
  readonly operationId: string;
  /** The versions that it has replaced, by the operation that had stored them. */
  readonly baselines: Map<string, InstalledApp>;
}

interface ViewerDeps {
  readonly listInstalled: () => readonly InstalledApp[];
  /** Returns what an installed application offers to agents. */
  readonly findComponent: (
    appId: string,
  ) => Pick<AppDeskComponentRuntime, 'description' | 'proxyClient'> | undefined;
  /** Changes when another identity becomes active. */
  readonly identityGeneration: number;
}

/** The views and tools of installed applications that open files. */
export class AppFileViewers {
  readonly #deps: ViewerDeps;
  readonly #startupUpdates = new Map<string, StartupUpdate>();

  constructor(deps: ViewerDeps) {
    this.#deps = deps;
  }

  readonly getCatalog = (): FileViewerCatalog => ({
    status: 'ready',
    candidates: [...this.#list(), ...this.#listTools()],
  });

  /** Returns a tool that opens files by the id of its viewer, or undefined if no installed application has it. */
  readonly findToolFileViewer = (id: string): ToolFileViewer | undefined =>
    this.#listTools().find((viewer) => viewer.id === id);

  /** Returns how a view opens files, or undefined if it opens none. */
  projectViewFileViewer(app: InstalledApp, viewId: string): ViewFileViewer | undefined {
    const { appId, manifest } = app;
    const view = manifest.capabilities.views?.find(({ id }) => id === viewId);
    const extensions = view?.entrypoints?.flatMap((entrypoint) => entrypoint.extensions) ?? [];
    if (!view || extensions.length === 0) return undefined;
    return Object.freeze({
      ...this.#describeApp(app),
      target: 'nkapp-view',
      id: `app-view:${encodeURIComponent(appId)}:${encodeURIComponent(viewId)}`,
      title: view.title,
      extensions,
      viewId,
      entrypoints: [...(view.entrypoints ?? [])],
      ...(view.fileLifecycle && { fileLifecycle: view.fileLifecycle }),
    });
  }

  #describeApp({ appId, installationId, operationId, manifest }: InstalledApp) {
    const revision = createInstallationRevision(operationId);
    return {
      type: 'app' as const,
      appId,
      appTitle: manifest.name,
      ...(manifest.displayName && { appDisplayName: { ...manifest.displayName } }),
      serverName: createAppServerName(appId),
      installationId,
      installationRevision: revision,
      packageRevision: operationId,
      identityGeneration: this.#deps.identityGeneration,
      runtimeRevision: revision,
    };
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

  #listTools(): ToolFileViewer[] {
    return this.#deps.listInstalled().flatMap((app) => {
      const component = this.#deps.findComponent(app.appId);
      if (!component || !app.manifest.ext.mcpApps) return [];
      const { description, proxyClient } = component;
      return description.tools.flatMap((tool) => {
        const { name, annotations } = tool;
        const title = proxyClient.getToolTitle?.(name) ?? annotations?.title ?? name;
        return this.#projectTool(app, tool, title) ?? [];
      });
    });
  }

  #projectTool(
    app: InstalledApp,
    { name, mcpApp, visibility, _meta: meta }: AppTool,
    title: string,
  ): ToolFileViewer | undefined {
    const entrypoints = readFileEntrypoints(meta);
    // The tool is called for its page, which must have the right to call it.
    if (!mcpApp || entrypoints.length === 0 || !visibility.includes('app')) return undefined;
    return {
      ...this.#describeApp(app),
      id: `app-tool:${encodeURIComponent(app.appId)}:${encodeURIComponent(name)}`,
      title,
      extensions: entrypoints.flatMap(({ extensions }) => extensions),
      toolName: name,
      uiResourceUri: mcpApp.resourceUri,
      entrypoints,
    };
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
