import { randomUUID } from 'node:crypto';
import type { ArtifactClient } from '#main/lib/artifact-space/cloud/artifact-client.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Lease } from '#main/lib/system/lease.ts';
import type { Slots } from '#shared/async/slots.ts';
import type { CloudAttachment, CloudAttachmentContext } from '#shared/cloud-tasks/attachments.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { type AttachmentSource, cloudAttachmentSelectionError } from './attachment-sources.ts';
import { cancelUpload, isStored, uploadAttachment, type UploadState } from './attachment-upload.ts';
import { type CloudFileAccess, cloudFileErrorDetails } from './cloud-file-access.ts';

const log = createCategoryLogger('CloudTaskFiles');

/** Names a window. */
export type Owner = number;

/** A file as a message names it: its name and its place in the store. */
export interface PreparedAttachment {
  fileName: string;
  jupaId: string;
}

interface SlotDeps {
  access: CloudFileAccess;
  /** Limits the number of uploads that run at the same time. */
  uploads: Slots;
  retryDelayMs: number;
  onChanged: (change: { owner: Owner; attachment: CloudAttachment }) => void;
}

/** One attachment, from its selection until it is removed. */
export class AttachmentSlot {
  readonly value: CloudAttachment;
  readonly owner: Owner;
  readonly scope: CloudScope;
  context: CloudAttachmentContext;
  /** How many sends hold the slot. */
  refs = 0;
  readonly #deps: SlotDeps;
  readonly #upload: UploadState;
  readonly #source: AttachmentSource;
  readonly #removal = new AbortController();
  readonly #lease = new Lease(this.#removal);
  /** True also while the file waits for its turn. */
  #isUploading = false;
  #isHidden = false;

  constructor(
    { owner, scope, context }: Pick<AttachmentSlot, 'owner' | 'scope' | 'context'>,
    source: AttachmentSource,
    deps: SlotDeps,
  ) {
    const id = randomUUID();
    const { name, size } = source;
    this.value = { id, name, status: 'selected', progress: 0 };
    this.owner = owner;
    this.scope = scope;
    this.context = context;
    this.#upload = {
      path: `/Uploads/Desktop Session Files/${id}/${name}`,
      size,
      completing: false,
    };
    this.#source = source;
    this.#deps = deps;
  }

  /** Whether the user has removed the attachment while a message held it. */
  get isHidden(): boolean {
    return this.#isHidden;
  }

  get isSendable(): boolean {
    return this.value.status === 'ready' && !this.#isHidden;
  }

  get prepared(): PreparedAttachment {
    return { fileName: this.value.name, jupaId: this.#upload.path };
  }

  /** Uploads the file, or the rest of it after a failure. Does nothing while it is being uploaded. Never throws. */
  async upload(): Promise<void> {
    if (this.#isUploading || this.value.status === 'ready') return;
    const { signal } = this.#lease;
    const upload = this.#upload;
    const source = this.#source;
    const { uploads, retryDelayMs } = this.#deps;
    this.#isUploading = true;
    this.#update({ status: 'selected', errorCode: undefined });
    try {
      await uploads.acquire(signal);
      try {
        await uploadAttachment({
          state: upload,
          source,
          signal,
          retryDelayMs,
          call: (work) => this.#request(work),
          onProgress: (progress) => this.#update({ progress }),
        });
      } finally {
        uploads.release();
      }
      await this.#settle();
    } catch (error) {
      if (!this.#lease.isCurrent) return;
      const { code } = cloudAttachmentSelectionError(error);
      const isUnknown = upload.completing && code === 'NETWORK_UNAVAILABLE';
      upload.completing = isUnknown;
      log.warn('Cloud attachment upload failed', {
        slotId: this.value.id,
        ...cloudFileErrorDetails(error),
      });
      this.#update({ status: isUnknown ? 'unknown' : 'failed', errorCode: code });
    } finally {
      this.#isUploading = false;
    }
  }

  /** Asks the store what has become of an upload whose end is not known. */
  async reconcile(): Promise<void> {
    const upload = this.#upload;
    if (this.value.status !== 'unknown' || this.#isUploading) return;
    const isComplete = await this.#request((client) => isStored(client, upload)).catch(
      () => undefined,
    );
    // The user may have tried again meanwhile.
    if (isComplete === undefined || this.#isUploading) return;
    if (isComplete) await this.#settle();
    else {
      upload.completing = false;
      this.#update({ status: 'failed' });
    }
  }

  /** Hides the attachment from the window, while a message still holds it. */
  hide(): void {
    if (this.#isHidden) return;
    this.#isHidden = true;
    this.#report('removed');
  }

  /** Ends the upload and closes the file. */
  discard(): void {
    if (!this.#lease.isCurrent) return;
    this.#removal.abort();
    // A closed source may be closed again.
    void this.#source.close();
    const upload = this.#upload;
    if (!upload.completing && upload.uploadSessionId) {
      // The store forgets what it cannot be told about after a day.
      void this.#deps.access
        .run({ scope: this.scope }, (client) => cancelUpload(client, upload))
        .catch((error: unknown) =>
          log.info('Cloud attachment upload not cancelled', cloudFileErrorDetails(error)),
        );
    }
    if (!this.#isHidden) this.#report('removed');
  }

  /** Forgets the upload, of which another store must not hear. The old one forgets it after a day. */
  forgetUpload(): void {
    this.#upload.uploadSessionId = undefined;
  }

  /** The store has the file, so the local one may change now. */
  async #settle(): Promise<void> {
    this.#update({ status: 'ready', progress: 100, errorCode: undefined });
    await this.#source.close();
  }

  #request<Result>(work: (client: ArtifactClient) => Promise<Result>): Promise<Result> {
    return this.#deps.access.run({ scope: this.scope, lease: this.#lease }, work);
  }

  #update(change: Partial<CloudAttachment>): void {
    if (!this.#lease.isCurrent) return;
    Object.assign(this.value, change);
    if (!this.#isHidden) this.#report(this.value.status);
  }

  #report(status: CloudAttachment['status']): void {
    this.#deps.onChanged({ owner: this.owner, attachment: { ...this.value, status } });
  }
}
