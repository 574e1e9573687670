import { randomUUID } from 'node:crypto';
import { lstat, realpath } from 'node:fs/promises';
import type {
  FileOpenBindingService,
  FileResourceMetadata,
} from '#main/lib/files/opening/file-open-binding-service.ts';
import {
  FileOpenResourceError,
  type FileOpenScope,
  type FileOpenSource,
} from '#main/lib/files/opening/file-open-source.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { ViewOrigin } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { OpenResult, OpenTarget } from '#shared/files/file-actions.ts';
import type { AppViewerCandidate } from '#shared/files/file-viewers.ts';
import type { ViewLifecycleEvent } from '../view-mount-records.ts';
import type { NkappViewMountRegistry } from '../view-mounts.ts';
import {
  assertNkappFileSize,
  prepareTrackingFailure,
  recordPreparationFailure,
  viewerDiagnosticFields,
} from './file-view-policy.ts';
import {
  busy,
  type FileOpenHandoffService,
  type FileViewSource,
  type HandoffSnapshot,
  type ViewCloseReport,
} from './file-open-handoffs.ts';

/** A view that nobody attaches a document to within this time is closed again. */
const attachmentTimeoutMs = 60_000;
/** Saving a large document takes time. */
const closeTimeoutMs = 60_000;

const log = createCategoryLogger('AppFileViews');

export type FileViewCandidate = Extract<AppViewerCandidate, { target: 'nkapp-view' }>;

export interface FileViewRequest {
  readonly operationId: string;
  /** Names the tab or slot of the window that shows the file. */
  readonly contentInstanceId: string;
  readonly candidate: FileViewCandidate;
  readonly filePath: string;
  readonly source: FileOpenSource;
  /** True for a view that was open when the application ended. */
  readonly isRestored?: boolean;
}

type PendingView = Pick<FileViewRequest, 'contentInstanceId' | 'candidate' | 'filePath'> & {
  readonly windowId: number;
  readonly controller: AbortController;
};

interface FileViewRecord extends PendingView {
  readonly operationId: string;
  readonly viewInstanceId: string;
  readonly scope: AppScope;
  readonly metadata: FileResourceMetadata;
  /** Present if the file must be authorised again for each use. */
  readonly authorization?: FileAuthorization;
  readonly assertIdentityCurrent: () => void;
  readonly resource: FileResource;
  origin?: ViewOrigin;
  originToken?: string;
  attachmentTimer?: NodeJS.Timeout;
  unobserve: Dispose;
}

interface FileAuthorization {
  authorize: (signal: AbortSignal) => Promise<unknown>;
  assertCurrent: () => void;
  /** The sign-in is being renewed, and nothing can be checked until then. */
  isRecovering?: () => boolean;
}

/** The way to the file: through the view's own container, or through the session that the view serves. */
type FileResource = {
  /** Authorises the file and returns where it is. */
  readonly inspect: (
    scope: FileOpenScope,
    signal: AbortSignal,
    assert: () => void,
  ) => Promise<{ metadata: FileResourceMetadata; identity: FileIdentity }>;
} & (
  | { readonly containerId: string; readonly assertCurrent: () => void }
  | { readonly session: SessionReference }
);

interface FileIdentity {
  readonly realPath: string;
  readonly dev: string;
  readonly ino: string;
}

interface ViewClosePhaseRequest {
  readonly operationId: string;
  readonly reason: 'external-open';
  readonly deadlineAt: number;
  readonly phase: 'prepare' | 'commit' | 'cancel';
}

/** What the application platform and the window offer to views of files. */
export interface FileViewerDeps {
  readonly registry: NkappViewMountRegistry;
  /** Returns what the workbench needs to know about a mount. */
  readonly project: (scope: AppScope, mountId: string) => unknown;
  /** Returns the id of the container that a view has for itself. */
  readonly createContainerId: (candidate: FileViewCandidate) => string;
  readonly handoffs: FileOpenHandoffService;
  readonly bindings: Pick<FileOpenBindingService, 'createAuthorizationRecord' | 'inspectMetadata'>;
  readonly captureIdentity: () => { readonly assertCurrent: () => void };
  /** Returns whether applications are admitted for the current identity. */
  readonly enabled: () => boolean;
  readonly isWindowCurrent: (windowId: number) => boolean;
  /** Returns the current form of an installed viewer. Throws if it is no longer installed at that revision. */
  readonly requireCandidate: (candidate: FileViewCandidate) => FileViewCandidate;
  /** The same for a viewer from before a restart or an update at start-up. */
  readonly restoreCandidate: (candidate: FileViewCandidate) => FileViewCandidate;
  readonly startCandidate: (candidate: FileViewCandidate) => Promise<{ readonly success: boolean }>;
  /** Returns the session that the application now has for a reference. */
  readonly currentSession?: (session: SessionReference) => SessionReference | undefined;
  /** Tells a view which file it shows. */
  readonly publishMetadata: (
    origin: ViewOrigin,
    metadata: FileResourceMetadata,
  ) => void | Promise<void>;
  /** Tells a document a phase of its close. A view that has nothing to save is prepared at once. */
  readonly closeView: (
    scope: AppScope,
    origin: ViewOrigin,
    request: ViewClosePhaseRequest,
  ) => Promise<ViewCloseReport>;
  /** Asks how the close of a document stands. */
  readonly observeClose: (scope: AppScope, origin: ViewOrigin) => Promise<ViewCloseReport>;
  readonly openFile: (
    identity: FileIdentity,
    target: OpenTarget,
    assertCurrent: () => void,
  ) => Promise<OpenResult>;
  readonly startStage?: (
    name: string,
    fields: Readonly<Record<string, unknown>>,
  ) => (result: string) => void;
}

/** Keeps the files that are open in views of applications. */
export class NkappFileViewerService {
  readonly #deps: FileViewerDeps;
  readonly #records = new Map<string, FileViewRecord>();
  readonly #byMount = new Map<string, FileViewRecord>();
  readonly #pending = new Map<string, PendingView>();
  /** Rises whenever another view may hold a file. */
  #ownerRevision = 0;

  constructor(deps: FileViewerDeps) {
    this.#deps = deps;
  }

  /** Mounts a view for a file and returns what the window needs in order to show it. */
  async open(
    windowId: number,
    request: FileViewRequest,
  ): Promise<{ view: unknown; viewInstanceId: string; metadata: FileResourceMetadata }> {
    const { operationId, filePath, contentInstanceId, isRestored } = request;
    const known = this.#records.get(operationId);
    const isSamePlace =
      known?.windowId === windowId &&
      known.contentInstanceId === contentInstanceId &&
      known.filePath === filePath;
    // The window has loaded its page again, and the file is still open.
    if (isRestored && isSamePlace) return this.#describe(known);
    if (this.#pending.has(operationId) || this.#records.has(operationId)) {
      throw new FileOpenResourceError('INVALID_REQUEST', 'The operation has already been used');
    }
    const controller = new AbortController();
    const { candidate } = request;
    const pending = { windowId, contentInstanceId, candidate, filePath, controller };
    this.#pending.set(operationId, pending);
    try {
      const record = await this.#prepare(pending, request);
      return this.#describe(record);
    } catch (error) {
      const fields = viewerDiagnosticFields(request.candidate, windowId, filePath, request);
      const result = { cancelled: controller.signal.aborted };
      const outcome = prepareTrackingFailure({ result, error });
      recordPreparationFailure({ ...fields, outcome }, error);
      throw error;
    } finally {
      this.#pending.delete(operationId);
    }
  }

  #describe({ viewInstanceId, metadata, scope }: FileViewRecord) {
    return { view: this.#deps.project(scope, viewInstanceId), viewInstanceId, metadata };
  }

  async #prepare(
    pending: PendingView,
    { operationId, source, isRestored = false }: FileViewRequest,
  ): Promise<FileViewRecord> {
    const deps = this.#deps;
    const { windowId, filePath, controller } = pending;
    const identity = deps.captureIdentity();
    const find = isRestored ? deps.restoreCandidate : deps.requireCandidate;
    const candidate = find(pending.candidate);
    const assertCurrent = (): void => {
      controller.signal.throwIfAborted();
      identity.assertCurrent();
      if (!deps.enabled() || !deps.isWindowCurrent(windowId)) throw notCurrent();
      deps.requireCandidate(candidate);
    };
    const inspect = async (scope: FileOpenScope, assert: () => void) => {
      const authorization = deps.bindings.createAuthorizationRecord({ filePath, source, scope });
      return deps.bindings.inspectMetadata(authorization, assert);
    };
    const inspected = await inspect(createScope(candidate, windowId, operationId), assertCurrent);
    const { metadata } = inspected;
    assertNkappFileSize(candidate, metadata.name, metadata.sizeBytes);
    deps.handoffs.assertFileCanOpen(inspected.identity.realPath);
    const started = await deps.startCandidate(candidate);
    assertCurrent();
    if (!started.success) {
      throw new FileOpenResourceError('NOT_SUPPORTED', 'The application did not start');
    }
    deps.handoffs.assertFileCanOpen(inspected.identity.realPath);

    const { appId, installationId, viewId, installationRevision, runtimeRevision } = candidate;
    const scope = Object.freeze({ appId, installationId });
    const containerId = deps.createContainerId(candidate);
    const mount = deps.registry.create({
      viewId,
      key: operationId,
      scope,
      container: { kind: 'application', id: containerId },
      installationRevision,
      runtimeRevision: runtimeRevision ?? '',
      contentOwner: { type: 'file', operationId, name: metadata.name },
    });
    const { viewInstanceId } = mount.context;
    try {
      deps.registry.bindLayout(mount, pending.contentInstanceId);
      deps.registry.claimWindow(scope, viewInstanceId, windowId);
    } catch (error) {
      deps.registry.discard(mount);
      throw error;
    }
    const record: FileViewRecord = {
      ...pending,
      candidate,
      operationId,
      viewInstanceId,
      scope,
      metadata,
      // What an artifact names may change, while a conversation's file stays what it is.
      ...('kind' in source && { authorization: source }),
      assertIdentityCurrent: identity.assertCurrent,
      resource: {
        containerId,
        assertCurrent() {
          if ('kind' in source) source.assertCurrent();
          else source.assertExecutionEnvironmentCurrent?.();
        },
        inspect: (fresh, signal, assert) =>
          inspect(fresh, () => {
            signal.throwIfAborted();
            assert();
          }),
      },
      unobserve: deps.registry.subscribeLifecycle((event) => {
        if (event.mountId === viewInstanceId) this.onLifecycle(event);
      }),
    };
    record.attachmentTimer = setTimeout(
      () => this.remove(record, true, 'not_attached'),
      attachmentTimeoutMs,
    ).unref();
    this.#records.set(operationId, record);
    this.#byMount.set(viewInstanceId, record);
    this.#ownerRevision += 1;
    return record;
  }

  /** Ends what an operation has opened or is about to open. */
  cancel(
    windowId: number,
    { operationId, contentInstanceId }: Pick<FileViewRequest, 'operationId' | 'contentInstanceId'>,
  ): { changed: boolean } {
    const isOwn = (view: PendingView | undefined): boolean =>
      view?.windowId === windowId && view.contentInstanceId === contentInstanceId;
    let changed = false;
    const pending = this.#pending.get(operationId);
    if (pending && isOwn(pending) && !pending.controller.signal.aborted) {
      pending.controller.abort(new Error('File View preparation cancelled'));
      changed = true;
    }
    const record = this.#records.get(operationId);
    if (record && isOwn(record)) {
      this.remove(record, true, 'cancel');
      changed = true;
    }
    return { changed };
  }

  /** Returns the file that a view shows. Throws if the file has to be authorised for each use. */
  captureMainFile(caller: AppScope, origin: ViewOrigin): Readonly<{ path: string; name: string }> {
    const record = this.#requireCaller(caller, origin);
    if (record.authorization) {
      throw new FileOpenResourceError(
        'INVALID_BINDING',
        'This file requires resource authorization for each invocation',
      );
    }
    return describeFile(record);
  }

  async captureMainFileForInvocation(
    caller: AppScope,
    origin: ViewOrigin,
  ): Promise<Readonly<{ path: string; name: string }>> {
    const record = this.#requireCaller(caller, origin);
    if (record.authorization) {
      await record.authorization.authorize(record.controller.signal);
      this.#requireCaller(caller, origin);
    }
    return describeFile(record);
  }

  #requireCaller({ appId, installationId }: AppScope, origin: ViewOrigin): FileViewRecord {
    const record = this.#byMount.get(origin.mountId);
    if (record?.scope.appId !== appId || record.scope.installationId !== installationId) {
      throw new FileOpenResourceError('INVALID_BINDING', 'File View is unavailable');
    }
    this.#deps.registry.requireCurrent(record.scope, origin);
    this.assertRecord(record);
    return record;
  }

  /** Throws unless everything is still as it was when the file was opened. */
  assertRecord(record: FileViewRecord, recovering = false): void {
    const { authorization, resource, controller, scope, viewInstanceId } = record;
    const deps = this.#deps;
    if (!recovering || !authorization?.isRecovering?.()) {
      authorization?.assertCurrent();
      record.assertIdentityCurrent();
    }
    controller.signal.throwIfAborted();
    if (this.#records.get(record.operationId) !== record || !deps.enabled()) throw notCurrent();
    if (!deps.isWindowCurrent(record.windowId)) throw notCurrent();
    deps.requireCandidate(record.candidate);
    const { container, context } = deps.registry.get(scope, viewInstanceId);
    if ('containerId' in resource) {
      if (!recovering) resource.assertCurrent();
      const isOwner =
        !context.session &&
        container.kind === 'application' &&
        container.id === resource.containerId;
      if (!isOwner) throw new Error('File View resource owner changed');
      return;
    }
    const { session } = resource;
    for (const other of [context.session, deps.currentSession?.(session)]) {
      if (other?.kind !== session.kind || other.sessionId !== session.sessionId) {
        throw new Error('File View Session changed');
      }
    }
  }

  /** Returns the real path and the identity of a file. Throws if something else may take its place. */
  async inspectIdentity(file: string, allowHardLinks = false): Promise<FileIdentity> {
    try {
      const realPath = await realpath(file);
      const first = await lstat(realPath, { bigint: true });
      const second = await lstat(realPath, { bigint: true });
      const isStable =
        [first, second].every(
          (stats) => stats.isFile() && (allowHardLinks || stats.nlink === 1n),
        ) &&
        first.dev === second.dev &&
        first.ino === second.ino &&
        (await realpath(file)) === realPath;
      if (isStable) return { realPath, dev: String(first.dev), ino: String(first.ino) };
    } catch (error) {
      throw busy('File owner identity could not be verified', error);
    }
    throw busy('File owner identity could not be verified');
  }

  /** Throws unless this view is the only one that holds the file. */
  async assertExternalOpenOwners(
    file: string,
    owner: Pick<FileViewSource, 'mountId' | 'contentInstanceId'>,
  ): Promise<FileIdentity> {
    const identity = await this.inspectIdentity(file);
    const revision = this.#ownerRevision;
    const [holder, ...others] = await this.#matchOwners(identity);
    const isOwn =
      holder !== undefined &&
      'viewInstanceId' in holder &&
      holder.viewInstanceId === owner.mountId &&
      holder.contentInstanceId === owner.contentInstanceId;
    if (!isOwn || others.length > 0 || revision !== this.#ownerRevision) {
      throw busy('External open file has an additional or changed owner');
    }
    this.assertRecord(holder);
    return identity;
  }

  /** Throws if a view that has to save the file first still holds it. */
  async assertUnhandedExternalOpen(file: string): Promise<void> {
    const views = [...this.#records.values(), ...this.#pending.values()];
    if (!views.some(mustSaveFirst)) return;
    const identity = await this.inspectIdentity(file, true);
    const revision = this.#ownerRevision;
    const owners = await this.#matchOwners(identity);
    if (owners.length > 0 || revision !== this.#ownerRevision) {
      throw busy('This file requires its prepared external open handoff');
    }
  }

  /** Returns the views that hold a file, or are about to. */
  async #matchOwners({
    realPath,
    dev,
    ino,
  }: FileIdentity): Promise<(FileViewRecord | PendingView)[]> {
    const views = [...this.#records.values(), ...this.#pending.values()];
    const matches = await Promise.all(
      views.map(async ({ filePath }) => {
        if (filePath === realPath) return true;
        const stats = await realpath(filePath)
          .then((target) => lstat(target, { bigint: true }))
          .catch(() => undefined);
        return stats !== undefined && String(stats.dev) === dev && String(stats.ino) === ino;
      }),
    );
    return views.filter((_, index) => matches[index]);
  }

  /** Hands over a file whose view the caller does not know. Returns nothing if no view has to save it first. */
  async handOverFile(file: string, target: OpenTarget): Promise<OpenResult | undefined> {
    const views = [...this.#records.values()].filter(mustSaveFirst);
    if (views.length === 0) return undefined;
    const owners = await this.#matchOwners(await this.inspectIdentity(file, true));
    const owner = views.find((view) => owners.includes(view));
    if (!owner) return undefined;
    const { state, code } = await this.handOver(owner.windowId, {
      operationId: randomUUID(),
      mountId: owner.viewInstanceId,
      contentInstanceId: owner.contentInstanceId,
      target,
    });
    if (state === 'opened') return { success: true };
    const reason = state === 'unknown' ? 'open_unknown' : 'open_failed';
    return { success: false, reason, error: code };
  }

  /** Has the view save its file and close, and then opens the file in another application. */
  async handOver(
    windowId: number,
    {
      operationId,
      mountId,
      contentInstanceId,
      target,
    }: Pick<FileViewSource, 'mountId' | 'contentInstanceId'> & {
      readonly operationId: string;
      readonly target: OpenTarget;
    },
  ): Promise<HandoffSnapshot> {
    const record = this.#byMount.get(mountId);
    if (record?.windowId !== windowId || record.contentInstanceId !== contentInstanceId) {
      throw new FileOpenResourceError('INVALID_BINDING', 'File View is unavailable');
    }
    const { handoffs, observeClose, openFile } = this.#deps;
    const { scope, origin } = record;
    const { realPath } = await this.assertExternalOpenOwners(record.filePath, {
      mountId,
      contentInstanceId,
    });
    const source: FileViewSource = {
      mountId,
      contentInstanceId,
      windowId,
      assertOwnerCurrent: () => this.assertRecord(record),
      assertAuthorizationCurrent: record.assertIdentityCurrent,
      isOwnerRemoved: () => this.#byMount.get(mountId) !== record,
    };
    const observe = (): Promise<ViewCloseReport> =>
      origin ? observeClose(scope, origin) : Promise.reject(notCurrent());
    const release = async (): Promise<void> => {
      const { operation } = await handoffs.close(
        { request: { operationId }, source, observe },
        () => this.#saveAndClose(record, operationId),
      );
      if (operation?.outcome !== 'committed') {
        throw busy('The View has not let go of the file');
      }
      this.remove(record, true, 'handed_over');
      handoffs.confirmOwnerRemoved(windowId, mountId);
    };
    return handoffs.launch(handoffs.create(source, realPath), release, async () => {
      // Saving may have put another file in the place of the first.
      const identity = await this.inspectIdentity(record.filePath);
      return openFile(identity, target, record.assertIdentityCurrent);
    });
  }

  async #saveAndClose(
    { scope, origin }: FileViewRecord,
    operationId: string,
  ): Promise<ViewCloseReport> {
    const { closeView } = this.#deps;
    const reason = 'external-open';
    // A view without a document has nothing to save.
    if (!origin) return { operationId, reason, phase: 'commit', outcome: 'committed' };
    const request = { operationId, reason, deadlineAt: Date.now() + closeTimeoutMs } as const;
    const prepared = await closeView(scope, origin, { ...request, phase: 'prepare' });
    if (prepared.outcome === 'prepared') {
      return closeView(scope, origin, { ...request, phase: 'commit' });
    }
    // The view stays, and has to know.
    await closeView(scope, origin, { ...request, phase: 'cancel' }).catch(() => undefined);
    return prepared;
  }

  /** Returns the present facts about the file for a new presentation. */
  async metadata(
    record: FileViewRecord,
    signal: AbortSignal,
    assert: () => void = () => this.assertRecord(record),
  ): Promise<FileResourceMetadata> {
    return (await this.#inspect(record, signal, assert)).metadata;
  }

  async #inspect(record: FileViewRecord, signal: AbortSignal, assert: () => void) {
    const { authorization, resource, candidate, windowId } = record;
    const scope = createScope(candidate, windowId, randomUUID());
    await authorization?.authorize(signal);
    const inspected = await resource.inspect(scope, signal, assert);
    await authorization?.authorize(signal);
    assert();
    return inspected;
  }

  /** Returns where the file of a view is now, for reading or writing it. Throws `FILE_TOO_LARGE` above its limit. */
  async resolveMainFile(
    caller: AppScope,
    origin: ViewOrigin,
  ): Promise<{ name: string; realPath: string }> {
    const record = this.#requireCaller(caller, origin);
    const { metadata, identity } = await this.#inspect(record, record.controller.signal, () => {
      this.#requireCaller(caller, origin);
    });
    assertNkappFileSize(record.candidate, metadata.name, metadata.sizeBytes);
    return { name: metadata.name, realPath: identity.realPath };
  }

  onLifecycle(event: ViewLifecycleEvent): void {
    const { kind, scope, mountId } = event;
    const record = this.#byMount.get(mountId);
    if (record?.scope.appId !== scope.appId) return;
    if (record.scope.installationId !== scope.installationId) return;
    this.#deps.handoffs.setDetached(mountId, kind !== 'attached');
    if (kind === 'removed') {
      this.remove(record, false, 'registry_removed');
      return;
    }
    this.#ownerRevision += 1;
    record.origin = event.kind === 'attached' ? event.origin : undefined;
    record.originToken = record.origin && randomUUID();
    if (!record.origin) return;
    clearTimeout(record.attachmentTimer);
    void this.#publishMetadata(record);
  }

  async #publishMetadata(record: FileViewRecord): Promise<void> {
    const { origin, originToken, controller } = record;
    try {
      const metadata = await this.metadata(record, controller.signal);
      if (origin && record.originToken === originToken) {
        await this.#deps.publishMetadata(origin, metadata);
      }
    } catch (error) {
      log.info('Failed to tell a View about its file', { error: errorMessage(error) });
    }
  }

  /** Forgets an open file. Never throws. */
  remove(record: FileViewRecord, closeView: boolean, phase: string): void {
    const { operationId, viewInstanceId, scope } = record;
    if (this.#records.get(operationId) !== record) return;
    const finish = this.#deps.startStage?.('file_viewer.remove', {
      ...scope,
      operationId,
      viewInstanceId,
      phase,
      originAttached: record.origin !== undefined,
    });
    this.#records.delete(operationId);
    this.#byMount.delete(viewInstanceId);
    this.#ownerRevision += 1;
    clearTimeout(record.attachmentTimer);
    record.controller.abort(new Error('File View has been closed'));
    record.unobserve();
    if (closeView) this.#closeMount(record);
    finish?.('succeeded');
  }

  #closeMount({ scope, viewInstanceId }: FileViewRecord): void {
    const { registry, handoffs } = this.#deps;
    try {
      const mount = registry.get(scope, viewInstanceId);
      try {
        registry.close(mount);
      } catch {
        registry.discard(mount);
      }
    } catch {
      // The mount has already gone.
    }
    handoffs.setDetached(viewInstanceId, true);
  }

  /** Closes the views that the current identity may no longer use. */
  revokeUnavailable(): void {
    for (const record of Array.from(this.#records.values())) {
      try {
        this.assertRecord(record, true);
      } catch {
        this.remove(record, true, 'revoked');
      }
    }
    if (this.#deps.enabled()) return;
    for (const { controller } of this.#pending.values()) controller.abort(notCurrent());
  }
}

function mustSaveFirst({ candidate }: PendingView): boolean {
  return candidate.fileLifecycle?.externalOpen === 'prepare-save-and-close';
}

function createScope(
  { appId, installationId, packageRevision }: FileViewCandidate,
  windowId: number,
  operationId: string,
): FileOpenScope {
  const presentationGeneration = randomUUID();
  return { operationId, appId, installationId, packageRevision, presentationGeneration, windowId };
}

function describeFile({ filePath, metadata }: FileViewRecord) {
  return Object.freeze({ path: filePath, name: metadata.name });
}

function notCurrent(): Error {
  return new Error('File View is no longer current');
}
