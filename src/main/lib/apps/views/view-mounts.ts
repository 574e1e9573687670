import { randomUUID } from 'node:crypto';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppViewContainer, ViewOrigin } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { canonicalJson } from '#shared/json.ts';
import { ViewPresentations } from './presentations.ts';
import {
  capabilityError,
  isSameContainer,
  isSameScope,
  type OpenRequest,
  type ViewLifecycleEvent,
  type ViewMountContext,
  type ViewMountRecord,
} from './view-mount-records.ts';

type ClosedMount = Pick<
  ViewMountRecord,
  'scope' | 'container' | 'installationRevision' | 'runtimeRevision'
> & { readonly viewId: string };

interface Hooks {
  /** Throws while the identity may not use applications. */
  assertAdmitted: () => void;
  isViewAvailable: (request: OpenRequest) => boolean;
  /** Calls back once when the window with this page closes. */
  observeWindowClosed: (webContentsId: number, onClosed: () => void) => Dispose;
}

/** Old entries only turn a late "already closed" into "not found". */
const maxClosedMounts = 1000;

/** Two absent inputs are equal too. */
const canonicalViewJson = (input: unknown): string => canonicalJson([input]);

/** Knows which views are shown where, and which document belongs to each. */
export class NkappViewMountRegistry {
  readonly #hooks: Hooks;
  readonly #records = new Map<string, ViewMountRecord>();
  readonly #closed = new Map<string, ClosedMount>();
  readonly #windows = new Map<number, Dispose>();
  readonly presentations = new ViewPresentations(this);
  readonly #lifecycle = new Emitter<ViewLifecycleEvent>();
  readonly subscribeLifecycle = this.#lifecycle.on;

  constructor(hooks: Hooks) {
    this.#hooks = hooks;
  }

  /** Returns the mount for a tab that the workbench shows again, and creates it if it does not exist yet. */
  restore(request: OpenRequest, layoutId: string): ViewMountContext {
    this.#hooks.assertAdmitted();
    if (!this.#hooks.isViewAvailable(request)) {
      throw capabilityError('VIEW_NOT_FOUND', 'The installed View is unavailable');
    }
    const existing = this.#find(
      ({ scope, container, root, layoutId: shown }) =>
        !root &&
        shown === layoutId &&
        isSameScope(scope, request.scope) &&
        isSameContainer(container, request.container),
    );
    if (existing && !isSameIntent(existing, request)) {
      throw capabilityError('INVALID_REQUEST', 'The layout intent does not match its View');
    }
    const record = existing ?? this.create(request);
    this.bindLayout(record, layoutId);
    if (!existing) record.restoration = { layoutId };
    record.opened = true;
    return record.context;
  }

  create(request: OpenRequest): ViewMountRecord {
    const { viewId, input, session, key, root = false } = request;
    const { scope, container, installationRevision, runtimeRevision } = request;
    const { contentOwner, developmentPreview } = request;
    const record: ViewMountRecord = {
      scope: Object.freeze({ appId: scope.appId, installationId: scope.installationId }),
      container,
      context: Object.freeze({
        viewInstanceId: randomUUID(),
        viewId,
        ...(input !== undefined && { input }),
        ...(session && { session }),
      }),
      ...(key !== undefined && { key }),
      root,
      installationRevision,
      runtimeRevision,
      ...(contentOwner && { contentOwner }),
      ...(developmentPreview !== undefined && { developmentPreview }),
      opened: false,
    };
    this.#records.set(record.context.viewInstanceId, record);
    return record;
  }

  /** Returns the mount that an intent means, if it is already open. Without a key, its input has to be the same. */
  findByIntent(request: OpenRequest): ViewMountRecord | undefined {
    return this.#find(
      (record) =>
        record.key === request.key &&
        (request.key !== undefined || isSameIntent(record, request)) &&
        record.context.viewId === request.viewId &&
        isSameScope(record.scope, request.scope) &&
        isSameContainer(record.container, request.container),
    );
  }

  bindLayout(record: ViewMountRecord, layoutId: string): void {
    record.layoutId = layoutId;
  }

  get(scope: AppScope, mountId: string): ViewMountRecord {
    const record = this.find(scope, mountId);
    if (record) return record;
    throw capabilityError('CAPABILITY_REVOKED', 'The View mount is closed');
  }

  find(scope: AppScope, mountId: string): ViewMountRecord | undefined {
    const record = this.#records.get(mountId);
    return record && isSameScope(record.scope, scope) ? record : undefined;
  }

  getInContainer(scope: AppScope, container: AppViewContainer, mountId: string): ViewMountRecord {
    const record = this.get(scope, mountId);
    if (isSameContainer(record.container, container)) return record;
    throw capabilityError('CAPABILITY_REVOKED', 'The View mount is in another container');
  }

  isMounted(record: ViewMountRecord): boolean {
    return this.#records.get(record.context.viewInstanceId) === record;
  }

  /** Returns the open views of an application, such as those that its events reach. */
  list(scope: AppScope): ViewMountRecord[] {
    return [...this.#records.values()].filter((record) => isSameScope(record.scope, scope));
  }

  /** Forgets a mount that its window has closed. */
  close(record: ViewMountRecord): void {
    const { scope, container, context, installationRevision, runtimeRevision } = record;
    const { viewInstanceId, viewId } = context;
    if (!this.isMounted(record)) return;
    this.#closed.set(viewInstanceId, {
      scope,
      container,
      viewId,
      installationRevision,
      runtimeRevision,
    });
    const [oldest] = this.#closed.keys();
    if (this.#closed.size > maxClosedMounts) this.#closed.delete(oldest!);
    this.discard(record);
  }

  /** Forgets a mount that was never shown. */
  discard(record: ViewMountRecord): void {
    const mountId = record.context.viewInstanceId;
    if (!this.isMounted(record)) return;
    this.#records.delete(mountId);
    this.#lifecycle.emit({ kind: 'removed', scope: record.scope, mountId });
  }

  /** Forgets a mount that waits for the document of a tab, if that is still so. */
  discardRestoration(record: ViewMountRecord, layoutId: string): boolean {
    if (record.restoration?.layoutId !== layoutId || record.origin) return false;
    this.discard(record);
    return true;
  }

  wasClosed(scope: AppScope, mountId: string): boolean {
    const closed = this.#closed.get(mountId);
    return closed !== undefined && isSameScope(closed.scope, scope);
  }

  wasClosedInContainer(scope: AppScope, container: AppViewContainer, mountId: string): boolean {
    const closed = this.#closed.get(mountId);
    return this.wasClosed(scope, mountId) && isSameContainer(closed!.container, container);
  }

  /** Makes a mount belong to a window. It closes with that window. */
  claimWindow(scope: AppScope, mountId: string, webContentsId: number): void {
    const record = this.get(scope, mountId);
    if (record.webContentsId !== undefined && record.webContentsId !== webContentsId) {
      const message = 'The View layout belongs to another window';
      throw capabilityError('CAPABILITY_REVOKED', message);
    }
    if (!this.#windows.has(webContentsId)) {
      const stop = this.#hooks.observeWindowClosed(webContentsId, () =>
        this.#closeWindow(webContentsId),
      );
      this.#windows.set(webContentsId, stop);
    }
    record.webContentsId = webContentsId;
  }

  #closeWindow(webContentsId: number): void {
    this.#windows.get(webContentsId)?.();
    this.#windows.delete(webContentsId);
    for (const record of Array.from(this.#records.values())) {
      if (record.webContentsId === webContentsId) this.close(record);
    }
  }

  /** Connects a document with its mount. A reloaded document takes the place of the earlier one. */
  attach(
    scope: AppScope,
    viewId: string,
    { mountId, routeId, bindingId, webContentsId }: ViewOrigin,
  ): ViewOrigin {
    const record = this.get(scope, mountId);
    const isForeign = record.origin && record.origin.webContentsId !== webContentsId;
    if (record.context.viewId !== viewId || isForeign) {
      throw capabilityError('CAPABILITY_REVOKED', 'The View mount belongs to another page');
    }
    this.claimWindow(scope, mountId, webContentsId);
    record.opened = true;
    record.restoration = undefined;
    if (record.origin) this.#lifecycle.emit({ kind: 'detached', scope: record.scope, mountId });
    const origin = Object.freeze({ mountId, routeId, bindingId, webContentsId });
    record.origin = origin;
    this.#lifecycle.emit({ kind: 'attached', scope: record.scope, mountId, origin });
    return origin;
  }

  /** Disconnects a document that has gone, unless another one has taken its place. */
  release(scope: AppScope, origin: ViewOrigin): void {
    const record = this.#records.get(origin.mountId);
    if (!record || !isSameScope(record.scope, scope) || record.origin !== origin) return;
    record.origin = undefined;
    this.#lifecycle.emit({ kind: 'detached', scope: record.scope, mountId: origin.mountId });
  }

  /** Returns the mount of a document. `assertCurrent` throws once the document is no longer attached. */
  requireCurrent(
    scope: AppScope,
    { mountId, routeId, bindingId, webContentsId }: ViewOrigin,
  ): Readonly<Pick<ViewMountRecord, 'scope' | 'container' | 'context' | 'key' | 'uiState'>> & {
    readonly assertCurrent: () => void;
  } {
    const record = this.#records.get(mountId);
    const assertCurrent = (): void => {
      const origin = this.#records.get(mountId) === record ? record?.origin : undefined;
      const isCurrent =
        origin?.routeId === routeId &&
        origin.bindingId === bindingId &&
        origin.webContentsId === webContentsId &&
        isSameScope(record!.scope, scope);
      if (!isCurrent) {
        throw capabilityError('CAPABILITY_REVOKED', 'The View document has changed');
      }
    };
    assertCurrent();
    const { container, context, key } = record!;
    return Object.freeze({
      scope: record!.scope,
      container,
      context,
      ...(key !== undefined && { key }),
      get uiState() {
        return record!.uiState;
      },
      assertCurrent,
    });
  }

  #find(matches: (record: ViewMountRecord) => boolean): ViewMountRecord | undefined {
    return [...this.#records.values()].find(matches);
  }
}

function isSameIntent({ context, key }: ViewMountRecord, request: OpenRequest): boolean {
  return (
    context.viewId === request.viewId &&
    key === request.key &&
    canonicalViewJson(context.input) === canonicalViewJson(request.input)
  );
}
