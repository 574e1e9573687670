import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { fromDuxoArtifact } from '#shared/artifact-space/items.ts';
import { isDiscoveredArtifact } from '#shared/artifact-space/local-ids.ts';
import {
  getArtifactPagePolicyForArtifact,
  matchesArtifactRequest,
} from '#shared/artifact-space/list-rules.ts';
import type {
  ArtifactItem,
  ArtifactItemPage,
  ArtifactReference,
  ArtifactSource,
  ListRequest,
} from '#shared/artifact-space/records.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { ArtifactApiError, notAllowed, notFound } from './artifact-api-error.ts';
import type { ArtifactClient, CloudAccess } from './cloud/artifact-client.ts';
import type { ArtifactScope } from './cloud/artifact-scope.ts';
import { artifactDownloadUrl } from './cloud/cloud-files.ts';
import {
  ArtifactPageLookupService,
  fromPageArtifact,
  type ListPages,
} from './cloud/page-lookup.ts';
import type { LocalArtifacts } from './local/local-artifacts.ts';
import type { ArtifactLocalFiles } from './local/local-files.ts';
import { artifactQueryErrorFields } from './local/query-diagnostics.ts';

const log = createCategoryLogger('ArtifactSpace');

interface Deps extends CloudAccess {
  local: Pick<
    LocalArtifacts,
    'detail' | 'setFavorite' | 'recordAccess' | 'remove' | 'resolveSource'
  >;
  artifactLocalFiles: Pick<ArtifactLocalFiles, 'detail' | 'setFavorite'>;
}

/** Reads and changes single artifacts, wherever they are stored, and lists those in the cloud. */
export class ArtifactSpaceService {
  readonly #deps: Deps;
  #pages: ArtifactPageLookupService | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Lets published pages appear in the space. Without a source, operations on pages are refused. */
  setPageSource(listPages: ListPages | undefined): void {
    this.#pages = listPages && new ArtifactPageLookupService(listPages);
  }

  async listCloud(
    request: ListRequest,
    cursor?: string,
    signal?: AbortSignal,
  ): Promise<ArtifactItemPage> {
    const scope = this.#deps.capture();
    const client = this.#deps.client(scope, { signal });
    const page = await client.list(request, request.categories, cursor);
    const nextCursor = page.has_more ? page.next_cursor || cursor : undefined;
    if (page.has_more && nextCursor === cursor)
      throw new ArtifactApiError(502, 'INVALID_ARTIFACT_CURSOR');
    const pages = request.includePageApps && !cursor ? await this.#listPages(scope, client) : [];
    return {
      items: [
        ...pages.filter((item) => matchesArtifactRequest(item, request)),
        ...page.items.map(fromDuxoArtifact),
      ],
      nextCursor,
    };
  }

  async detail(reference: ArtifactReference): Promise<ArtifactItem> {
    if (reference.resourceType === 'local_file')
      return this.#localStoreOf(reference).detail(reference.resourceId);
    const scope = this.#deps.capture();
    const client = this.#deps.client(scope);
    if (reference.resourceType !== 'page_app')
      return fromDuxoArtifact(await client.detail(reference));
    const page = await this.#assertPageAllowed().get(reference.resourceId, scope);
    const [item] = await withPersonalStates(client, page ? [fromPageArtifact(page)] : []);
    if (!item) throw notFound();
    return item;
  }

  async setFavorite(
    reference: ArtifactReference,
    favorite: boolean,
  ): Promise<{ is_favorited: boolean }> {
    if (reference.resourceType === 'local_file')
      return this.#localStoreOf(reference).setFavorite(reference.resourceId, favorite);
    const scope = this.#deps.capture();
    if (reference.resourceType === 'page_app') {
      this.#assertPageAllowed().invalidate();
      const page = await this.detail(reference);
      scope.assertCurrent();
      if (!getArtifactPagePolicyForArtifact(page).canSelect) throw notAllowed();
    }
    return this.#deps.client(scope).favorite(reference, favorite);
  }

  async recordAccess(reference: ArtifactReference): Promise<void> {
    if (reference.resourceType === 'local_file')
      this.#deps.local.recordAccess(reference.resourceId);
    else await this.#client().recordAccess(reference);
  }

  async remove(reference: ArtifactReference): Promise<{ status: 'deleted' | 'pending' }> {
    if (reference.resourceType === 'page_app') throw notAllowed();
    if (reference.resourceType !== 'local_file') return this.#client().remove(reference);
    await this.#deps.local.remove(reference.resourceId);
    return { status: 'deleted' };
  }

  /** Returns the conversation that an artifact came from. */
  async resolveConversation(reference: ArtifactReference): Promise<ArtifactSource> {
    if (reference.resourceType === 'local_file')
      return this.#deps.local.resolveSource(reference.resourceId);
    const { origin } = await this.detail(reference);
    if (!origin) return { kind: 'unavailable', reason: 'no-source' };
    const { url, sessionId: taskId } = origin;
    return { kind: 'web', taskId, ...(isSafeArtifactLinkUrl(url) && { url }) };
  }

  async presign(reference: ArtifactReference, mode: 'preview' | 'download') {
    if (reference.resourceType === 'local_file') throw notAllowed();
    const scope = this.#deps.capture();
    const client = this.#deps.client(scope);
    const record = await client.detail(reference);
    if (record.resource_type !== 'duxo_file' || !record.capabilities[`can_${mode}`])
      throw notAllowed();
    const { url } = await client.presign(record.path, mode);
    return {
      url: artifactDownloadUrl(url, scope.baseUrl),
      contentRevision: record.content_revision,
    };
  }

  /** Returns no pages if they cannot be loaded, so that their service does not hide the files. */
  async #listPages(scope: ArtifactScope, client: ArtifactClient): Promise<ArtifactItem[]> {
    try {
      const pages = (await this.#pages?.list(scope)) ?? [];
      return await withPersonalStates(client, pages.map(fromPageArtifact));
    } catch (error) {
      scope.assertCurrent();
      log.warn('Failed to list the published pages', artifactQueryErrorFields(error));
      return [];
    }
  }

  #localStoreOf({ resourceId }: ArtifactReference) {
    return isDiscoveredArtifact(resourceId) ? this.#deps.local : this.#deps.artifactLocalFiles;
  }

  #client(): ArtifactClient {
    return this.#deps.client(this.#deps.capture());
  }

  #assertPageAllowed(): ArtifactPageLookupService {
    if (!this.#pages) throw notAllowed();
    return this.#pages;
  }
}

async function withPersonalStates(
  client: ArtifactClient,
  items: ArtifactItem[],
): Promise<ArtifactItem[]> {
  if (items.length === 0) return [];
  const [favorites, accesses] = await Promise.all([
    client.favorites(items),
    client.accesses(items),
  ]);
  return items.map((item) => {
    const isItem = (state: { resource_type: string; resource_id: string }) =>
      state.resource_type === item.resourceType && state.resource_id === item.resourceId;
    const favorite = favorites.items.find(isItem);
    const access = accesses.items.find(isItem);
    if (!favorite || !access) throw new ArtifactApiError(502, 'INCOMPLETE_PERSONAL_STATES');
    return {
      ...item,
      favorite: favorite.is_favorited,
      lastOpenedAt: access.last_accessed_at ?? undefined,
    };
  });
}
