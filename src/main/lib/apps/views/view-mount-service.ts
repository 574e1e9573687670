import { isSameSession, type SessionReference } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import {
  type AppViewContainer,
  type AppViewDisplayRequest,
  type AppViewDisplayResult,
  type AppViewIntent,
  type AppViewPresentation,
  type AppViewProjection,
  createAppViewContainerId,
  type InstalledAppEntry,
  type InstalledAppView,
  type ViewOrigin,
} from '#shared/apps/views.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { type ViewRequest, waitForPresentationRelease } from './presentations.ts';
import { projectMount } from './project-mount.ts';
import {
  type Check,
  invalid,
  type Presentation,
  readPresentation,
  type SessionViewPort,
} from './session-view-port.ts';
import { registerNkappPresentationDiagnostic } from './view-diagnostics.ts';
import { validateOpen } from './view-intent.ts';
import { capabilityError, type OpenRequest, type ViewMountRecord } from './view-mount-records.ts';
import type { NkappViewMountRegistry } from './view-mounts.ts';

export interface LaunchOptions {
  readonly signal?: AbortSignal;
  readonly assertCurrent?: Check;
}

interface Deps {
  registry: NkappViewMountRegistry;
  port: SessionViewPort;
  /** Returns an installed application, also a disabled one. */
  findApp: (appId: string) => InstalledAppEntry | undefined;
  /** Throws if the application may not start now. */
  assertInstalledAppCanLaunch: (appId: string, options: LaunchOptions) => Promise<void>;
}

/** Who asks for a change, such as the code of an application or a page. */
export interface ViewCaller {
  readonly assertCurrent: Check;
  readonly webContentsId?: number;
}

export interface CloseRequest {
  /** The caller is the view itself, and has to learn whether it was closed. */
  readonly closesCurrent?: boolean;
}

const noCheck: Check = () => undefined;
const revoked = (message: string) => capabilityError('CAPABILITY_REVOKED', message);

/** Opens, shows and closes views in the workbench, and keeps the registry of mounts in step with it. */
export class NkappViewMountService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns what the workbench needs to know about a mount. */
  project(scope: AppScope, mountId: string): AppViewProjection {
    return this.#project(this.#deps.registry.get(scope, mountId));
  }

  #project(record: ViewMountRecord): AppViewProjection {
    const entry = this.#findView(record.scope.appId, record.context.viewId);
    if (!entry) throw capabilityError('VIEW_NOT_FOUND', 'The installed View is unavailable');
    return projectMount(record, entry);
  }

  /** Runs a display request for a mount in its window. */
  async #display(
    kind: AppViewDisplayRequest['kind'],
    record: ViewMountRecord,
    request: ViewRequest,
    check: Check,
    webContentsId?: number,
  ): Promise<Omit<AppViewDisplayResult, 'layoutId'>> {
    const { registry, port } = this.#deps;
    const { scope, container, context, contentOwner } = record;
    const mountId = context.viewInstanceId;
    const window = port.resolveWindow(record.webContentsId ?? webContentsId);
    const isClosed = (): boolean => registry.wasClosedInContainer(scope, container, mountId);
    const wasClosed = kind === 'close' && isClosed();
    if (!wasClosed) registry.claimWindow(scope, mountId, window);
    const assertCurrent = (): void => {
      check();
      // A window may close the view while it answers.
      if (wasClosed || (kind === 'close' && isClosed())) port.resolveWindow(window);
      else registry.getInContainer(scope, container, mountId);
    };
    if (kind === 'open' || kind === 'show') {
      const options = { signal: request.signal, assertCurrent };
      await this.#deps.assertInstalledAppCanLaunch(scope.appId, options);
      assertCurrent();
      for (const release of registry.presentations.listPending(scope, container)) {
        await waitForPresentationRelease(release, request);
      }
    }
    const projection = { ...this.#project(record), ...(record.root && { presentationRoot: true }) };
    const endDiagnostic = registerNkappPresentationDiagnostic(mountId, {
      ...scope,
      viewId: context.viewId,
      mountId,
      webContentsId: window,
    });
    const { layoutId, ...result } = await port
      .display(kind, projection as AppViewProjection, request, assertCurrent, window)
      .finally(endDiagnostic);
    if (kind === 'open' && contentOwner?.type !== 'file') {
      if (!layoutId) throw invalid('The View layout acknowledgement has no module');
      registry.bindLayout(record, layoutId);
    }
    return result;
  }

  /** Tells whether the user works in a view. */
  async presentationForHost(
    scope: AppScope,
    mountId: string,
    request: ViewRequest = {},
  ): Promise<Presentation> {
    const record = this.#deps.registry.get(scope, mountId);
    const check = (): void => {
      if (!this.#deps.registry.isMounted(record)) throw revoked('View presentation target changed');
    };
    const { presentation } = await this.#display('presentation', record, request, check);
    check();
    return readPresentation(presentation, 'Invalid View presentation snapshot');
  }

  /** Reads how the document is presented, and tells it if that has changed. */
  withPresentation(
    scope: AppScope,
    origin: ViewOrigin,
    request: ViewRequest = {},
  ): Promise<AppViewPresentation> {
    return this.#deps.registry.presentations.update(scope, origin, async (record) => {
      const { presentation } = await this.#display('presentation', record, request, noCheck);
      const message = 'Invalid View presentation snapshot';
      const { active, visible } = readPresentation(presentation, message);
      const revision = Number(presentation?.revision);
      if (!Number.isSafeInteger(revision) || revision < 1) throw invalid(message);
      return { active, visible, revision };
    });
  }

  /** Mounts a view in the place that it has for itself, when the workbench shows that again or for the first time. */
  async restoreForContainer(
    appId: string,
    containerId: string,
    intent: AppViewIntent,
    layoutId: string,
    webContentsId?: number,
    options: LaunchOptions = {},
  ): Promise<AppViewProjection> {
    const { viewId, input, key } = validateOpen(intent);
    const requireView = () => {
      const app = this.#findRunnable(appId);
      const view = app?.views.find((candidate) => candidate.viewId === viewId);
      const id = app && createAppViewContainerId(appId, viewId, app.installationRevision);
      if (app && view && id === containerId) return { app, view };
      throw revoked('The standalone container is unavailable');
    };
    requireView();
    await this.#deps.assertInstalledAppCanLaunch(appId, options);
    const { app, view } = requireView();
    const { registry } = this.#deps;
    const scope = { appId, installationId: app.installationId };
    const { viewInstanceId } = registry.restore(
      {
        scope,
        container: { kind: 'application', id: containerId },
        viewId,
        input,
        key,
        installationRevision: app.installationRevision,
        runtimeRevision: view.runtimeRevision,
      },
      layoutId,
    );
    if (webContentsId !== undefined) registry.claimWindow(scope, viewInstanceId, webContentsId);
    return this.project(scope, viewInstanceId);
  }

  /** Returns the mount for which the host has asked the window to open a tab, if it is still there. */
  findOpened(
    appId: string,
    mountId: string,
    { viewId }: AppViewIntent,
    layoutId: string,
    webContentsId: number,
  ): AppViewProjection | undefined {
    const { registry } = this.#deps;
    const app = this.#findRunnable(appId);
    const scope = app && { appId, installationId: app.installationId };
    const record = scope && registry.find(scope, mountId);
    if (record?.context.viewId !== viewId) return undefined;
    registry.claimWindow(record.scope, mountId, webContentsId);
    registry.bindLayout(record, layoutId);
    return this.#project(record);
  }

  /** Forgets a mount whose tab has gone. With a layout, only one that still waits for that tab's document. */
  async releaseForHost(
    appId: string,
    mountId: string,
    layoutId?: string,
  ): Promise<{ changed: boolean }> {
    return this.#unlessRevoked(appId, async (scope) => {
      const { registry } = this.#deps;
      const record = registry.get(scope, mountId);
      if (layoutId !== undefined) return { changed: registry.discardRestoration(record, layoutId) };
      registry.close(record);
      return { changed: true };
    });
  }

  /** Closes a view on behalf of the host. */
  closeForHost(
    appId: string,
    mountId: string,
    request: ViewRequest = {},
    webContentsId?: number,
  ): Promise<{ changed: boolean }> {
    return this.#unlessRevoked(appId, async (scope) => {
      const record = this.#deps.registry.get(scope, mountId);
      const { container } = record;
      const session =
        container.kind === 'session'
          ? this.#requireSession(container.session)
          : { assertCurrent: noCheck };
      return this.#closeMounted(record, {}, request, session.assertCurrent, webContentsId);
    });
  }

  /** A host that cleans up after an application or a view that has gone does not fail. */
  async #unlessRevoked(
    appId: string,
    work: (scope: AppScope) => Promise<{ changed: boolean }>,
  ): Promise<{ changed: boolean }> {
    const app = this.#findRunnable(appId);
    if (!app) return { changed: false };
    try {
      return await work({ appId, installationId: app.installationId });
    } catch (error) {
      if (hasErrorCode(error, 'CAPABILITY_REVOKED')) return { changed: false };
      throw error;
    }
  }

  /** Opens a view beside a session, or shows it if it is open already. */
  async openForSession(
    appId: string,
    reference: SessionReference,
    intent: AppViewIntent,
    request: ViewRequest,
    caller: ViewCaller,
  ): Promise<AppViewProjection> {
    caller.assertCurrent();
    const open = validateOpen(intent);
    const app = this.#findRunnable(appId);
    if (!app) throw capabilityError('VIEW_NOT_FOUND', 'The App is unavailable');
    const view = app.views.find(({ viewId }) => viewId === open.viewId);
    if (!view) throw capabilityError('VIEW_NOT_FOUND', 'The installed View is unavailable');
    const { session, assertCurrent } = this.#requireSession(reference);
    const check = (): void => {
      caller.assertCurrent();
      assertCurrent();
    };
    const { installationId, installationRevision } = app;
    return this.#open(
      {
        ...open,
        scope: { appId, installationId },
        container: { kind: 'session', session },
        session,
        installationRevision,
        runtimeRevision: view.runtimeRevision,
      },
      request,
      check,
      caller.webContentsId,
    );
  }

  async #open(
    open: OpenRequest,
    request: ViewRequest,
    check: Check,
    webContentsId?: number,
  ): Promise<AppViewProjection> {
    const { registry } = this.#deps;
    const existing = registry.findByIntent(open);
    const record = existing ?? registry.create(open);
    try {
      await this.#display(existing ? 'show' : 'open', record, request, check, webContentsId);
      check();
      record.opened = true;
      return this.#project(record);
    } catch (error) {
      if (!existing && !record.opened) registry.discard(record);
      throw error;
    }
  }

  /** Closes a view on behalf of application code. */
  async close(
    scope: AppScope,
    mount: { readonly viewInstanceId: string; readonly container: AppViewContainer },
    close: CloseRequest,
    request: ViewRequest,
    caller: ViewCaller,
  ): Promise<{ changed: boolean }> {
    const { registry } = this.#deps;
    caller.assertCurrent();
    if (registry.wasClosedInContainer(scope, mount.container, mount.viewInstanceId)) {
      if (close.closesCurrent) throw revoked('The current View was already closed');
      return { changed: false };
    }
    const record = registry.getInContainer(scope, mount.container, mount.viewInstanceId);
    return this.#closeMounted(record, close, request, caller.assertCurrent);
  }

  async #closeMounted(
    record: ViewMountRecord,
    { closesCurrent = false }: CloseRequest,
    request: ViewRequest,
    check: Check,
    webContentsId?: number,
  ): Promise<{ changed: boolean }> {
    const result = await this.#display('close', record, request, check, webContentsId);
    const { closeOutcome, changed = false } = result;
    if (record.contentOwner?.type === 'file') {
      const isKnown =
        (closeOutcome === 'closed' && changed) || (closeOutcome === 'cancelled' && !changed);
      if (closesCurrent && !isKnown) {
        throw revoked('The current file View close outcome is unknown');
      }
      if (closeOutcome !== 'closed') return { changed: false };
    } else if (closeOutcome === 'cancelled' || closeOutcome === 'stale') {
      // The user wants to keep what the view has not saved.
      return { changed: false };
    }
    this.#deps.registry.close(record);
    return { changed };
  }

  /** Lets the workbench remember what a file view has saved when it closed. */
  captureCommittedClose(scope: AppScope, origin: ViewOrigin): unknown {
    const { registry, port } = this.#deps;
    const record = registry.get(scope, origin.mountId);
    if (record.contentOwner?.type !== 'file' || !port.captureCommittedClose) return undefined;
    const mount = registry.requireCurrent(scope, origin);
    return port.captureCommittedClose(this.#project(record), () => {
      const isSame =
        registry.isMounted(record) && registry.get(scope, origin.mountId).context === mount.context;
      if (!isSame) throw revoked('The View mount changed');
      mount.assertCurrent();
    });
  }

  #requireSession(reference: SessionReference): ReturnType<SessionViewPort['require']> {
    const found = this.#deps.port.require(reference.sessionId);
    if (isSameSession(found.session, reference)) return found;
    throw revoked('The View Session ownership changed');
  }

  #findRunnable(appId: string): InstalledAppEntry | undefined {
    const app = this.#deps.findApp(appId);
    return app?.enabled && app.available ? app : undefined;
  }

  #findView(appId: string, viewId: string): InstalledAppView | undefined {
    return this.#deps.findApp(appId)?.views.find((view) => view.viewId === viewId);
  }
}
