import { notFound } from '../artifact-api-error.ts';
import type { ArtifactClient } from '../cloud/artifact-client.ts';
import type { DiscoveredArtifact } from '../local/local-records.ts';
import {
  DuxoUploadService,
  type TransferContext,
  type TransferRequest,
  type TransferView,
} from './duxo-upload-service.ts';
import { type OpenSource, prepareLocalArtifactUpload } from './upload-sources.ts';

interface Deps {
  createClient: (context: TransferContext) => ArtifactClient;
  resolve: (resourceId: string) => Promise<DiscoveredArtifact>;
  openSource?: OpenSource;
}

type Address = Pick<TransferRequest, 'request_id'>;

/** Uploads local artifacts for callers that address each transfer by their own request id. */
export class ArtifactUploadService {
  readonly #deps: Deps;
  readonly #transfers = new DuxoUploadService();
  readonly #resourceIds = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(
    input: TransferRequest & { resource_id: string; content_revision: string },
    context: TransferContext,
  ) {
    const { createClient, resolve, openSource } = this.#deps;
    const { resource_id: resourceId, content_revision: revision, ...request } = input;
    const view = this.#transfers.start(request, {
      ...context,
      client: createClient(context),
      prepare: (check) =>
        prepareLocalArtifactUpload(() => resolve(resourceId), revision, check, openSource),
    });
    const key = keyOf(view, context);
    if (!this.#resourceIds.has(key)) this.#resourceIds.set(key, resourceId);
    return this.#describe(view, context);
  }

  async get(input: Address, context: TransferContext) {
    return this.#describe(await this.#transfers.get(input, context), context);
  }

  async cancel(input: Address, context: TransferContext) {
    return this.#describe(await this.#transfers.cancel(input, context), context);
  }

  dispose(): void {
    this.#transfers.dispose();
    this.#resourceIds.clear();
  }

  #describe(view: TransferView, context: TransferContext) {
    const resourceId = this.#resourceIds.get(keyOf(view, context));
    if (!resourceId) throw notFound();
    return { ...view, resource_type: 'local_file' as const, resource_id: resourceId };
  }
}

function keyOf(input: Address, context: TransferContext): string {
  return JSON.stringify([context.key, input.request_id]);
}
