import { artifactIdOf, type ArtifactItem, type PageState } from '#shared/artifact-space/records.ts';
import type { ArtifactScope } from './artifact-scope.ts';

const SNAPSHOT_TTL_MS = 5000;

export interface PageListItem extends PageState {
  page_id: string;
  name: string;
  domain?: string;
  url?: string;
  created_at: string;
  updated_at: string;
}

export type ListPages = (scope: ArtifactScope) => Promise<PageListItem[]>;

interface Snapshot {
  key: string;
  expiresAt: number;
  pending: boolean;
  pages: Promise<PageListItem[]>;
}

/** Finds published pages in a short-lived snapshot of their list, because the service has no call for one page. */
export class ArtifactPageLookupService {
  readonly #listPages: ListPages;
  #snapshot: Snapshot | undefined;

  constructor(listPages: ListPages) {
    this.#listPages = listPages;
  }

  async get(pageId: string, scope: ArtifactScope): Promise<PageListItem | undefined> {
    return (await this.list(scope)).find((page) => page.page_id === pageId);
  }

  async list(scope: ArtifactScope): Promise<PageListItem[]> {
    scope.assertCurrent();
    const known = this.#snapshot;
    const isFresh = known?.key === scope.key && (known.pending || known.expiresAt > Date.now());
    const snapshot = isFresh
      ? known
      : { key: scope.key, expiresAt: 0, pending: true, pages: this.#listPages(scope) };
    this.#snapshot = snapshot;
    try {
      const pages = await snapshot.pages;
      scope.assertCurrent();
      if (snapshot.pending)
        Object.assign(snapshot, { pending: false, expiresAt: Date.now() + SNAPSHOT_TTL_MS });
      return pages;
    } catch (error) {
      if (this.#snapshot === snapshot) this.invalidate();
      throw error;
    }
  }

  invalidate(): void {
    this.#snapshot = undefined;
  }
}

export function fromPageArtifact(page: PageListItem): ArtifactItem {
  const { state, status, banned, paused } = page;
  const reference = { resourceType: 'page_app', resourceId: page.page_id } as const;
  return {
    ...reference,
    id: artifactIdOf(reference),
    name: page.name,
    category: 'web',
    mimeType: 'text/html',
    size: 0,
    createdAt: page.created_at,
    updatedAt: page.updated_at,
    contentRevision: page.updated_at,
    favorite: false,
    pageState: { state, status, banned, paused },
    pageDomain: page.domain,
    shareUrl: page.url,
    capabilities: {
      can_preview: page.url !== undefined,
      can_download: false,
      can_rename: false,
      can_delete: false,
      can_attach_to_chat: false,
    },
  };
}
