import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudLease } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import {
  type RequestContext,
  type WindowRequest,
  WindowRequests,
} from '../connection/window-requests.ts';
import { CLOUD_OUTPUT_MAX_BYTES } from '../files/cloud-task-output-service.ts';
import { writeCloudOutput } from '../files/output-content.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import { acquireSlot, type ArtifactTransfer, transferError } from './artifact-transfer.ts';
import { mapOfficeError, officeRequestWithRetry } from './office-preview.ts';
import { RemoteArtifactTransferRepository } from './transfer-repository.ts';

/** Names a file that a task has written on another computer of the user. */
export interface RemoteArtifact {
  deviceId: string;
  taskId: string;
  uri: string;
  name: string;
  /** Changes with the content. */
  revision: string;
}

/** How files come from the other computer. */
export interface ArtifactTransport {
  /** Lets the computer upload the file. A repeat with the same key returns the same transfer. */
  start(
    lease: CloudLease,
    artifact: RemoteArtifact,
    key: string,
    signal: AbortSignal,
  ): Promise<ArtifactTransfer>;
  /** Returns undefined if the cloud no longer knows the transfer. */
  find(
    lease: CloudLease,
    transferId: string,
    signal: AbortSignal,
  ): Promise<ArtifactTransfer | undefined>;
  open(lease: CloudLease, transfer: ArtifactTransfer, signal: AbortSignal): Promise<Response>;
  /** Returns the address of the cloud's preview of an office document. */
  previewOffice(
    lease: CloudLease,
    artifact: RemoteArtifact,
    requestId: string,
    signal: AbortSignal,
  ): Promise<string>;
}

/** Shows a file on this computer and returns the address of its preview. */
export type LocalPreviewHost = (file: { name: string; bytes: Uint8Array }) => Promise<string>;

interface Deps {
  context: RequestContext;
  transport: ArtifactTransport;
  /** Returns the path that the user has chosen, or null if the dialog was cancelled. */
  chooseFile: (owner: string, name: string) => Promise<string | null>;
  localPreviewHost?: LocalPreviewHost;
  repository?: RemoteArtifactTransferRepository;
  /** The delay before a transfer is asked for again. It doubles with each time. */
  pollMs?: number;
}

const maxPollMs = 10_000;

/** Saves and previews what tasks have written on the user's other computers. */
export class RemoteTaskArtifactService {
  readonly #deps: Deps;
  readonly #repository: RemoteArtifactTransferRepository;
  readonly #requests: WindowRequests;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#repository = deps.repository ?? new RemoteArtifactTransferRepository();
    this.#requests = new WindowRequests(deps.context);
  }

  /** Saves the file where the user chooses. Never replaces a file: a name that is taken gets a number. */
  async save(
    owner: string,
    scope: CloudScope,
    artifact: RemoteArtifact,
  ): Promise<{ status: 'cancelled' } | { status: 'saved'; path: string }> {
    return this.#run(owner, scope, async (operation) => {
      const write = await this.#saveRemoteArtifact(owner, artifact.name, new Lease(operation));
      if (!write) return { status: 'cancelled' };
      const path = await this.#receive(operation, artifact, write);
      return { status: 'saved', path };
    });
  }

  /** Returns the address of a preview. Without a host on this computer, the cloud makes one of office documents. */
  async preview(owner: string, scope: CloudScope, artifact: RemoteArtifact): Promise<string> {
    return this.#run(owner, scope, async (operation) => {
      const { transport, localPreviewHost } = this.#deps;
      if (localPreviewHost) {
        const bytes = await this.#receive(operation, artifact, (response, { size }) => {
          if (size > CLOUD_OUTPUT_MAX_BYTES) throw new CloudTaskError('ARTIFACT_PREVIEW_TOO_LARGE');
          return readBoundedBody(response, size);
        });
        operation.assertCurrent();
        return localPreviewHost({ name: artifact.name, bytes });
      }
      const { lease, signal, isCurrent } = operation;
      return officeRequestWithRetry(
        (file, own, requestId) => transport.previewOffice(own, file, requestId, signal),
        artifact,
        lease,
        signal,
        isCurrent,
      ).catch((error: unknown) => {
        throw mapOfficeError(error);
      });
    });
  }

  /** Ends the transfers of a closed window. */
  release(owner: string): void {
    this.#requests.release(owner);
  }

  /** Ends all transfers, because the configuration has changed. */
  reset(): void {
    this.#requests.reset();
  }

  dispose(): void {
    this.#requests.dispose();
  }

  async #saveRemoteArtifact(owner: string, name: string, lease: Lease) {
    const path = await lease.wait(this.#deps.chooseFile(owner, safeFileName(name)));
    if (path === null) return undefined;
    return (response: Response, content: NonNullable<ArtifactTransfer['content']>) =>
      writeCloudOutput(path, response, { sha256: undefined, ...content }, lease);
  }

  /** Transfers the file, and hands its content over while the slot is held. */
  async #receive<Result>(
    { lease, signal, assertCurrent }: WindowRequest,
    artifact: RemoteArtifact,
    use: (response: Response, content: NonNullable<ArtifactTransfer['content']>) => Promise<Result>,
  ): Promise<Result> {
    const { transport, pollMs = 500 } = this.#deps;
    const release = await acquireSlot(signal);
    try {
      let transfer = await this.#begin(lease, artifact, signal);
      for (let round = 0; transfer.state === 'PENDING'; round += 1) {
        await delay(backoffDelay(round, { firstMs: pollMs, maxMs: maxPollMs }), signal);
        const next = await transport.find(lease, transfer.id, signal);
        transfer = next ?? { ...transfer, state: 'EXPIRED' };
        assertCurrent();
      }
      const { state, content } = transfer;
      if (state !== 'READY') throw new CloudTaskError(transferError(transfer));
      if (!content) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
      return await use(await transport.open(lease, transfer, signal), content);
    } finally {
      release();
    }
  }

  /** Goes on with an earlier transfer of the same content, unless that has failed. */
  async #begin(
    lease: CloudLease,
    artifact: RemoteArtifact,
    signal: AbortSignal,
  ): Promise<ArtifactTransfer> {
    const { transport } = this.#deps;
    const { deviceId, taskId, uri, revision } = artifact;
    const key = jsonDigest([lease.identityKey, deviceId, taskId, uri, revision]);
    const known = await this.#repository.get(key);
    const earlier = known && (await transport.find(lease, known.transferId, signal));
    if (earlier && ['PENDING', 'READY'].includes(earlier.state)) return earlier;
    // A new key, because the old one leads to the transfer that has failed.
    const attemptKey = known ? jsonDigest([key, known.transferId]) : key;
    const transfer = await transport.start(lease, artifact, attemptKey, signal);
    const startedAt = new Date().toISOString();
    await this.#repository.put(key, { transferId: transfer.id, startedAt });
    return transfer;
  }

  async #run<Result>(
    owner: string,
    scope: CloudScope,
    operation: (request: WindowRequest) => Promise<Result>,
  ): Promise<Result> {
    return this.#requests.run(owner, scope, async (request) => {
      try {
        return await operation(request);
      } catch (error) {
        throw toCloudTaskError(error);
      }
    });
  }
}

/** Replaces the characters that some file system refuses. */
function safeFileName(name: string): string {
  return name.replaceAll(/[\\/:*?"<>|\p{Cc}]/gu, '_');
}
