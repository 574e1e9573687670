import type { Bounds, Page } from '#platform/shell/api.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { type DisplayService, placeSurface } from './surface-bounds.ts';
import { type FileDragState, SurfacePlacement } from './surface-placement.ts';
import {
  type DeclaredSurface,
  invalidRequest,
  type ReleaseReason,
  revoked,
  sameWorker,
  type SavedPosition,
  type SurfaceActivation,
  type SurfaceRecord,
  type SurfaceScope,
  type SurfaceWindow,
  unavailable,
  type WorkerSnapshot,
} from './surface-records.ts';
import { SurfaceTaskInput, type TaskService } from './surface-task-input.ts';

type Sender = Pick<Page, 'id'>;
type ScopedWorker = WorkerSnapshot & { scope: SurfaceScope };

interface Deps {
  displays: DisplayService;
  positions: {
    read: (key: string) => SavedPosition | undefined;
    write: (key: string, position: SavedPosition) => void;
  };
  /** Returns whether files are being dragged somewhere on the desktop. */
  readFileDrag?: () => FileDragState;
  tasks?: TaskService;
  openPrimaryView: (scope: SurfaceScope, view: string) => void | Promise<void>;
  focusMainWindow: () => void | Promise<void>;
}

interface OpenedSurface {
  window: SurfaceWindow;
  routeId: string;
  bounds: Readonly<Bounds>;
  anchor?: SurfaceRecord['anchor'];
  /** Ends the connection between the surface's page and its application. */
  routeRevoke?: SurfaceRecord['routeRevoke'];
}

/** Owns the small windows that installed applications float over the desktop. */
export class FloatingSurfaceOwner {
  readonly #deps: Deps;
  readonly #placement: SurfacePlacement;
  readonly #taskInput: SurfaceTaskInput;
  readonly #activations = new Map<string, SurfaceActivation>();
  readonly #recordsBySender = new Map<number, SurfaceRecord>();
  #disposal: Promise<void> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#placement = new SurfacePlacement({
      ...deps,
      savePosition: ({ ownerId, surface }, position) =>
        deps.positions.write(positionKey(ownerId, surface.id), position),
    });
    this.#taskInput = new SurfaceTaskInput(deps);
  }

  /** Registers an application's surfaces. The returned function closes them and forgets the application. */
  prepareActivation(
    ownerId: string,
    activation: {
      scope: SurfaceScope;
      surfaces: readonly DeclaredSurface[];
      primaryView?: string;
    },
  ): AsyncDispose {
    if (this.#disposal) throw revoked();
    if (this.#activations.has(ownerId)) {
      throw invalidRequest('Floating Surface activation already exists');
    }
    const surfaces = Object.freeze([...activation.surfaces]);
    const surfacesById = new Map(surfaces.map((surface) => [surface.id, surface]));
    if (surfacesById.size < surfaces.length) {
      throw invalidRequest('Floating Surface IDs must be unique');
    }
    const { appId, installationId } = activation.scope;
    this.#activations.set(ownerId, {
      ...activation,
      scope: Object.freeze({ appId, installationId }),
      surfaces,
      surfacesById,
      pendingVisibility: new Map(),
      records: new Map(),
    });
    return () => this.#endActivation(ownerId, 'revoked');
  }

  /** Makes a worker the one that controls the application's surfaces. Those of an earlier worker close. */
  async bindWorker(ownerId: string, worker: ScopedWorker): Promise<void> {
    const activation = this.#requireActivation(ownerId, worker);
    if (sameWorker(activation.currentWorker, worker)) return;
    if (activation.pendingWorker && !sameWorker(activation.pendingWorker, worker)) {
      activation.pendingVisibility.clear();
    }
    activation.currentWorker = snapshot(worker);
    activation.pendingWorker = undefined;
    await this.#closeAll(activation, 'revoked');
  }

  /** Takes over the window that was opened for a surface. It is shown once its page is ready. */
  openSurface(ownerId: string, surfaceId: string, opened: OpenedSurface): void {
    const activation = this.#activations.get(ownerId);
    const surface = activation?.surfacesById.get(surfaceId);
    const worker = activation?.currentWorker;
    if (!activation || !surface || !worker || activation.records.has(surfaceId)) throw revoked();
    const { window } = opened;
    const record: SurfaceRecord = {
      ...opened,
      ownerId,
      activation,
      surface,
      worker,
      desiredVisible: activation.pendingVisibility.get(surfaceId) ?? false,
      isReady: false,
      taskInputRevision: 0,
      taskSubmitting: false,
    };
    activation.pendingVisibility.delete(surfaceId);
    activation.records.set(surfaceId, record);
    this.#recordsBySender.set(window.page.id, record);
    window.onClosed(() => {
      this.#forget(record);
      // A page that has gone cannot be told of a failure.
      this.releaseRoute(record, 'closed').catch(() => {});
    });
  }

  async setVisibility(
    ownerId: string,
    worker: ScopedWorker,
    surfaceId: string,
    visible: boolean,
  ): Promise<void> {
    const activation = this.#requireActivation(ownerId, worker);
    if (!activation.surfacesById.has(surfaceId)) {
      throw invalidRequest('Floating Surface is not declared');
    }
    const { currentWorker, pendingWorker } = activation;
    if (!currentWorker) {
      if (pendingWorker && !sameWorker(pendingWorker, worker)) throw revoked();
      activation.pendingWorker = snapshot(worker);
      activation.pendingVisibility.set(surfaceId, visible);
      return;
    }
    if (!sameWorker(currentWorker, worker)) throw revoked();
    const record = activation.records.get(surfaceId);
    if (!record || record.window.isClosed) throw unavailable();
    record.desiredVisible = visible;
    await applyVisibility(record);
  }

  /** Called by the surface's page once it has something to show. */
  async ready(sender: Sender): Promise<void> {
    const record = this.#requireRecord(sender);
    record.isReady = true;
    await applyVisibility(record);
  }

  async setContentSize(sender: Sender, request: unknown): Promise<void> {
    await this.#placement.setContentSize(this.#requireRecord(sender), request);
  }

  /** Lets clicks through the surface to what lies below, except while its task input is open. */
  async setPointerPassthrough(sender: Sender, ignore: unknown): Promise<void> {
    const record = this.#requireRecord(sender);
    await record.window.setClickThrough(ignore === true && !record.taskInput ? [] : null);
  }

  async move(sender: Sender, request: unknown): Promise<void> {
    await this.#placement.move(this.#requireRecord(sender), request);
  }

  async getFileDragState(sender: Sender) {
    return this.#placement.getFileDragState(this.#requireRecord(sender));
  }

  async openTaskInput(sender: Sender, request: unknown): Promise<void> {
    await this.#taskInput.open(this.#requireRecord(sender), request);
  }

  async submitTask(sender: Sender, request: unknown): Promise<{ ok: true }> {
    return this.#taskInput.submit(this.#requireRecord(sender), request);
  }

  async closeTaskInput(sender: Sender): Promise<{ ok: true }> {
    return this.#taskInput.close(this.#requireRecord(sender));
  }

  async openPrimaryView(sender: Sender): Promise<void> {
    const { scope, primaryView } = this.#requireRecord(sender).activation;
    if (!primaryView) throw unavailable();
    await this.#deps.openPrimaryView(scope, primaryView);
  }

  async focusMainWindow(sender: Sender): Promise<void> {
    this.#requireRecord(sender);
    await this.#deps.focusMainWindow();
  }

  /** Returns what the surface's page may know about itself. */
  readUiContext(sender: Sender) {
    const record = this.#requireRecord(sender);
    const { ownerId, activation, surface, routeId, worker, taskInputLayout } = record;
    return Object.freeze({
      ownerId,
      scope: activation.scope,
      surfaceId: surface.id,
      viewId: surface.view.id,
      resourceUri: surface.view.resourceUri,
      routeId,
      worker,
      ...(taskInputLayout && { taskInputLayout }),
    });
  }

  /** Returns whether the page may use the route to the application. */
  authorizeUiRoute(route: {
    webContentsId: number;
    scope: SurfaceScope;
    viewId: string;
    routeId: string;
  }): boolean {
    const record = this.#recordsBySender.get(route.webContentsId);
    if (this.#disposal || !record) return false;
    const { scope, currentWorker } = record.activation;
    return (
      sameWorker(currentWorker, record.worker) &&
      route.scope.appId === scope.appId &&
      route.scope.installationId === scope.installationId &&
      route.viewId === record.surface.view.id &&
      route.routeId === record.routeId
    );
  }

  /** Returns where a surface's window is first shown. */
  resolveInitialBounds(ownerId: string, surface: DeclaredSurface) {
    const saved = this.#deps.positions.read(positionKey(ownerId, surface.id));
    return placeSurface(surface, saved, this.#deps.displays);
  }

  async releaseRoute(record: SurfaceRecord, reason: ReleaseReason): Promise<void> {
    await this.#taskInput.release(record, { restoresBounds: reason === 'reload' });
    const { routeRevoke } = record;
    record.routeRevoke = undefined;
    await routeRevoke?.(reason);
  }

  /** Closes every surface. Concurrent calls share one disposal. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#disposeAll();
    return this.#disposal;
  }

  async #disposeAll(): Promise<void> {
    const owners = [...this.#activations.keys()];
    const results = await Promise.allSettled(
      owners.map((ownerId) => this.#endActivation(ownerId, 'disposed')),
    );
    const failures = results.flatMap((result) =>
      result.status === 'rejected' ? [result.reason as unknown] : [],
    );
    if (failures.length > 0) {
      throw new AggregateError(failures, 'Floating Surface owner disposal failed');
    }
  }

  async #endActivation(ownerId: string, reason: ReleaseReason): Promise<void> {
    const activation = this.#activations.get(ownerId);
    if (!activation) return;
    this.#activations.delete(ownerId);
    await this.#closeAll(activation, reason);
  }

  async #closeAll({ records }: SurfaceActivation, reason: ReleaseReason): Promise<void> {
    const open = [...records.values()];
    open.forEach((record) => this.#forget(record));
    const results = await Promise.allSettled(
      open.map(async (record) => {
        try {
          await this.releaseRoute(record, reason);
        } finally {
          if (!record.window.isClosed) await record.window.close({ force: true });
        }
      }),
    );
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  }

  #forget(record: SurfaceRecord): void {
    const { records } = record.activation;
    if (records.get(record.surface.id) === record) records.delete(record.surface.id);
    this.#recordsBySender.delete(record.window.page.id);
  }

  #requireActivation(ownerId: string, { scope }: ScopedWorker): SurfaceActivation {
    const activation = this.#activations.get(ownerId);
    const isOwn =
      activation?.scope.appId === scope.appId &&
      activation.scope.installationId === scope.installationId;
    if (!activation || !isOwn) throw revoked();
    return activation;
  }

  #requireRecord({ id }: Sender): SurfaceRecord {
    const record = this.#recordsBySender.get(id);
    if (!record) throw revoked();
    return record;
  }
}

function positionKey(ownerId: string, surfaceId: string): string {
  return JSON.stringify([ownerId, surfaceId]);
}

function snapshot(worker: WorkerSnapshot): WorkerSnapshot {
  const { workerId, role, generation, processInstanceId, pid } = worker;
  return Object.freeze({ workerId, role, generation, processInstanceId, pid });
}

async function applyVisibility({ window, isReady, desiredVisible }: SurfaceRecord): Promise<void> {
  if (desiredVisible && isReady) await window.show({ focus: false });
  else if (!desiredVisible) await window.hide();
}
