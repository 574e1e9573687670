import { isDeepStrictEqual } from 'node:util';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { Slots } from '#shared/async/slots.ts';
import {
  CLOUD_ATTACHMENT_COUNT_LIMIT,
  type CloudAttachment,
  type CloudAttachmentContext,
  cloudAttachmentContextSchema,
} from '#shared/cloud-tasks/attachments.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { canonicalJson } from '#shared/json.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { AttachmentSlot, type Owner, type PreparedAttachment } from './attachment-slot.ts';
import {
  type AttachmentSource,
  cloudAttachmentSelectionError,
  createImageSource,
  openAttachmentFile,
} from './attachment-sources.ts';
import { type CloudFileAccess, cloudFileErrorDetails } from './cloud-file-access.ts';

const log = createCategoryLogger('CloudTaskFiles');
const maxUploads = 20;

export interface ArtifactReference {
  resourceType: string;
  resourceId: string;
}

/** What is to be attached. Without a source, the user picks files. */
export type SelectionSource =
  | { files: string[] }
  | { images: { name: string; bytes: Uint8Array }[] };

interface Deps {
  access: CloudFileAccess;
  /** Returns the paths that the user has chosen, or none if the dialog was cancelled. */
  pickFiles: (owner: Owner) => Promise<string[]>;
  /** Throws unless the window may read the file. */
  authorize: (file: string) => Promise<unknown>;
  /** Returns where the files of the artifact index lie, in the order of the references. */
  resolveArtifacts?: (
    artifacts: ArtifactReference[],
  ) => Promise<(ArtifactReference & { path: string })[]>;
  /** Throws unless the session exists and takes messages from this identity. */
  confirmSession: (scope: CloudScope, sessionId: string, signal: AbortSignal) => Promise<void>;
  retryDelayMs?: number;
}

interface Selection {
  key: string;
  result: Promise<CloudAttachment[]>;
}

interface WindowState {
  selection?: Selection;
  readonly preparations: Set<AbortController>;
}

/** Uploads what the user attaches to cloud tasks, and hands it to the messages that are sent. */
export class CloudTaskFileService {
  readonly #deps: Deps;
  readonly #slots = new Map<string, AttachmentSlot>();
  readonly #windows = new Map<Owner, WindowState>();
  readonly #uploads = new Slots({ concurrency: maxUploads });
  readonly #changed = new Emitter<{ owner: Owner; attachment: CloudAttachment }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Calls back with each change of an attachment. A removed one is reported once. */
  readonly onChanged = this.#changed.on;

  /** Attaches files and starts to upload them. Returns nothing if the user cancels. */
  selectSource(
    owner: Owner,
    scope: CloudScope,
    context: CloudAttachmentContext,
    source?: SelectionSource,
    artifacts: ArtifactReference[] = [],
  ): Promise<CloudAttachment[]> {
    this.#assertContext(scope, context);
    // Only the window knows the image of an annotation.
    if (!source && !['create', 'task'].includes(context.kind))
      throw new CloudTaskError('FORBIDDEN');
    const window = this.#windowOf(owner);
    const key = JSON.stringify([scope, context, Boolean(source), artifacts]);
    if (window.selection) {
      if (!source && window.selection.key === key) return window.selection.result;
      throw new CloudTaskError('TASK_BUSY');
    }
    const lease = new Lease({
      assertCurrent: () => {
        this.#deps.access.assertScope(scope);
        if (this.#windows.get(owner) !== window) throw new CloudTaskError('STALE_CONTEXT');
      },
    });
    const result = this.#select({ owner, scope, context, source, artifacts, lease })
      .catch((error: unknown) => {
        const mapped = cloudAttachmentSelectionError(error);
        log.warn('Cloud attachment selection failed', {
          kind: context.kind,
          ...cloudFileErrorDetails(error),
          ...cloudFileErrorDetails(mapped),
        });
        throw mapped;
      })
      .finally(() => (window.selection = undefined));
    window.selection = { key, result };
    return result;
  }

  async #select({
    owner,
    scope,
    context,
    source,
    artifacts,
    lease,
  }: {
    owner: Owner;
    scope: CloudScope;
    context: CloudAttachmentContext;
    source: SelectionSource | undefined;
    artifacts: ArtifactReference[];
    lease: Lease;
  }): Promise<CloudAttachment[]> {
    this.#assertRoom(owner, scope, context, artifacts.length);
    const resolved = await lease.wait(this.#resolveArtifactSources(artifacts));
    const images = source && 'images' in source ? source.images : [];
    const files = source && 'files' in source ? [...source.files] : [];
    if (!source && artifacts.length === 0) files.push(...(await this.#deps.pickFiles(owner)));
    files.push(...resolved);
    this.#assertRoom(owner, scope, context, images.length + files.length);
    const opened: AttachmentSource[] = [];
    try {
      for (const { name, bytes } of images) opened.push(await createImageSource(name, bytes));
      for (const file of files) {
        await this.#deps.authorize(file);
        opened.push(await openAttachmentFile(file));
      }
      lease.assertCurrent();
    } catch (error) {
      await Promise.all(opened.map((file) => file.close()));
      throw error;
    }
    return opened.map((file) => this.#add(owner, scope, context, file));
  }

  async #resolveArtifactSources(artifacts: ArtifactReference[]): Promise<string[]> {
    const { resolveArtifacts } = this.#deps;
    if (artifacts.length === 0) return [];
    if (!resolveArtifacts) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    const resolved = await resolveArtifacts(artifacts);
    const references = resolved.map(({ resourceType, resourceId }) => ({
      resourceType,
      resourceId,
    }));
    if (!isDeepStrictEqual(references, artifacts)) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
    return resolved.map(({ path }) => path);
  }

  #assertRoom(
    owner: Owner,
    scope: CloudScope,
    context: CloudAttachmentContext,
    added: number,
  ): void {
    if (this.#find(owner, scope, context).length + added > CLOUD_ATTACHMENT_COUNT_LIMIT)
      throw new CloudTaskError('QUOTA_EXCEEDED', { cloudAttachmentSelectionReason: 'count-limit' });
  }

  #add(
    owner: Owner,
    scope: CloudScope,
    context: CloudAttachmentContext,
    source: AttachmentSource,
  ): CloudAttachment {
    const slot = new AttachmentSlot({ owner, scope, context }, source, {
      access: this.#deps.access,
      uploads: this.#uploads,
      retryDelayMs: this.#deps.retryDelayMs ?? 1000,
      onChanged: (change) => this.#changed.emit(change),
    });
    this.#slots.set(slot.value.id, slot);
    void slot.upload();
    return { ...slot.value };
  }

  /** Uploads the rest of a file whose upload has failed. */
  retry(owner: Owner, scope: CloudScope, id: string): CloudAttachment {
    const slot = this.#require(owner, scope, id);
    void slot.upload();
    return { ...slot.value };
  }

  list(owner: Owner, scope: CloudScope, context: CloudAttachmentContext): CloudAttachment[] {
    return this.#find(owner, scope, context).map(({ value }) => ({ ...value }));
  }

  /** Asks the store what has become of an upload whose end is not known. */
  async reconcile(owner: Owner, scope: CloudScope, id: string): Promise<CloudAttachment> {
    const slot = this.#require(owner, scope, id);
    await slot.reconcile();
    return { ...slot.value };
  }

  /** Moves the attachments of a draft to the task that was created from it. */
  promote(owner: Owner, scope: CloudScope, draftId: string, taskId: string, ids: string[]): void {
    const target: CloudAttachmentContext = { kind: 'task', taskId };
    const slots = this.#requireSet(owner, scope, ids);
    const isMovable = ({ context }: AttachmentSlot): boolean =>
      isDeepStrictEqual(context, target) || isDeepStrictEqual(context, { kind: 'create', draftId });
    if (!slots.every(isMovable)) throw new CloudTaskError('FORBIDDEN');
    for (const slot of slots) slot.context = target;
  }

  /**
   * Keeps attachments for a message that is being sent. One that is removed meanwhile stays until it is released. Throws
   * `FORBIDDEN` unless each belongs to the given place, and `ATTEMPT_UNRESOLVED` unless all are uploaded.
   */
  hold(
    owner: Owner,
    scope: CloudScope,
    items: { id: string; context: CloudAttachmentContext }[],
  ): { attachments: PreparedAttachment[]; release: () => void } {
    for (const { context } of items) this.#assertContext(scope, context);
    const slots = this.#requireSet(
      owner,
      scope,
      items.map(({ id }) => id),
    );
    const places = items
      .map(({ context }) => context)
      .filter(({ kind }) => kind === 'annotation' || kind === 'material')
      .map(canonicalJson);
    if (new Set(places).size !== places.length) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
    if (!slots.every(({ context }, index) => isDeepStrictEqual(context, items[index]?.context)))
      throw new CloudTaskError('FORBIDDEN');
    if (!slots.every(({ isSendable }) => isSendable))
      throw new CloudTaskError('ATTEMPT_UNRESOLVED');
    for (const slot of slots) slot.refs += 1;
    let isHeld = true;
    return {
      attachments: slots.map(({ prepared }) => prepared),
      release: () => {
        if (!isHeld) return;
        isHeld = false;
        for (const slot of slots) {
          slot.refs -= 1;
          if (slot.refs === 0 && slot.isHidden) this.#discard(slot);
        }
      },
    };
  }

  /** Confirms the session that a message goes to, and returns the attachments that the message holds by then. */
  async prepareHeld(
    owner: Owner,
    scope: CloudScope,
    sessionId: string,
    readHeld: () => PreparedAttachment[],
    signal?: AbortSignal,
  ): Promise<PreparedAttachment[]> {
    if (readHeld().length === 0) return [];
    const window = this.#windowOf(owner);
    const own = new AbortController();
    const linked = linkedAbort(own.signal, signal);
    window.preparations.add(own);
    try {
      await this.#deps.confirmSession(scope, sessionId, linked.signal);
      if (linked.signal.aborted) throw new CloudTaskError('NETWORK_UNAVAILABLE');
      this.#deps.access.assertScope(scope);
      return readHeld();
    } catch (error) {
      log.warn('Cloud attachment preparation failed', cloudFileErrorDetails(error));
      throw linked.signal.aborted ? new CloudTaskError('NETWORK_UNAVAILABLE') : error;
    } finally {
      window.preparations.delete(own);
    }
  }

  /** Removes an attachment, and ends its upload. Messages that are being sent keep the file. */
  remove(owner: Owner, scope: CloudScope, id: string): void {
    const slot = this.#require(owner, scope, id);
    if (slot.refs === 0) this.#discard(slot);
    else slot.hide();
  }

  #discard(slot: AttachmentSlot): void {
    this.#slots.delete(slot.value.id);
    slot.discard();
  }

  closeWindow(owner: Owner): void {
    const window = this.#windows.get(owner);
    this.#windows.delete(owner);
    for (const preparation of window?.preparations ?? []) preparation.abort();
    for (const slot of this.#slots.values()) if (slot.owner === owner) this.#discard(slot);
  }

  /** Drops everything, because it belongs to another store by now. */
  configurationChanged(): void {
    for (const slot of this.#slots.values()) slot.forgetUpload();
    // Each window that has attachments is known since it selected them.
    for (const owner of this.#windows.keys()) this.closeWindow(owner);
  }

  dispose(): void {
    this.configurationChanged();
  }

  #windowOf(owner: Owner): WindowState {
    const known = this.#windows.get(owner);
    if (known) return known;
    const window: WindowState = { preparations: new Set() };
    this.#windows.set(owner, window);
    return window;
  }

  #assertContext(scope: CloudScope, context: CloudAttachmentContext): void {
    if (!cloudAttachmentContextSchema.safeParse(context).success)
      throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
    this.#deps.access.assertScope(scope);
    const { deviceId } = this.#deps.access.configuration;
    if (context.kind === 'material' && context.deviceId !== deviceId)
      throw new CloudTaskError('FORBIDDEN');
  }

  #live(owner: Owner, scope: CloudScope): AttachmentSlot[] {
    return [...this.#slots.values()].filter(
      (slot) => slot.owner === owner && sameCloudScope(slot.scope, scope),
    );
  }

  #find(owner: Owner, scope: CloudScope, context: CloudAttachmentContext): AttachmentSlot[] {
    return this.#live(owner, scope).filter(
      (slot) => !slot.isHidden && isDeepStrictEqual(slot.context, context),
    );
  }

  #require(owner: Owner, scope: CloudScope, id: string): AttachmentSlot {
    this.#deps.access.assertScope(scope);
    const slot = this.#live(owner, scope).find(({ value }) => value.id === id);
    if (!slot) throw new CloudTaskError('FORBIDDEN');
    return slot;
  }

  #requireSet(owner: Owner, scope: CloudScope, ids: string[]): AttachmentSlot[] {
    if (ids.length > CLOUD_ATTACHMENT_COUNT_LIMIT || new Set(ids).size !== ids.length)
      throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
    return ids.map((id) => this.#require(owner, scope, id));
  }
}
