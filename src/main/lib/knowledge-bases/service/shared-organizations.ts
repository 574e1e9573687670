import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { NotebookClient } from '../notebook-client/notebook-client.ts';
import { extractSharedNotebookOrgContexts } from '../notebook-client/organization.ts';
import { maxNotebookPages, notebookPageSize } from './paged-notebooks.ts';

const SHARED_NOTEBOOK_ORG_LOOKUP_MISS_TTL_MS = 5 * 60_000;

interface Deps {
  getClient: () => Pick<NotebookClient, 'listSharedNotebooks'>;
  now: () => number;
  log: CategoryLogger;
}

/** Finds the organisations to which shared notebooks belong. Never throws. */
export class SharedNotebookOrganizations {
  readonly #deps: Deps;
  readonly #orgIds = new Map<string, string>();
  readonly #sharedNotebookOrgLookupMissAt = new Map<string, number>();
  readonly #sharedNotebookOrgLookupPromises = new SingleFlight<string, string | null>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getSharedKnowledgeBaseOrgId(notebookId: string): string | undefined {
    return this.#orgIds.get(notebookId);
  }

  /** Notes the organisations of the notebooks in a page of the shared list. */
  rememberSharedKnowledgeBaseOrgIds(page: unknown): void {
    for (const { id, orgId } of extractSharedNotebookOrgContexts(page)) {
      if (orgId.trim()) this.#orgIds.set(id, orgId.trim());
    }
  }

  /** Returns the organisation's id, or null if the list of shared notebooks does not name it. */
  async ensureSharedKnowledgeBaseOrgId(notebookId: string): Promise<string | null> {
    const id = notebookId.trim();
    if (!id) return null;
    const known = this.getSharedKnowledgeBaseOrgId(id);
    if (known) return known;
    const missedAt = this.#sharedNotebookOrgLookupMissAt.get(id) ?? -Infinity;
    if (this.#deps.now() - missedAt < SHARED_NOTEBOOK_ORG_LOOKUP_MISS_TTL_MS) return null;
    return this.#sharedNotebookOrgLookupPromises.run(id, () =>
      this.lookupSharedKnowledgeBaseOrgId(id),
    );
  }

  async lookupSharedKnowledgeBaseOrgId(notebookId: string): Promise<string | null> {
    const { getClient, now, log } = this.#deps;
    try {
      const client = getClient();
      for (let page = 1; page <= maxNotebookPages; page++) {
        const answer = await client.listSharedNotebooks({ page, pageSize: notebookPageSize });
        this.rememberSharedKnowledgeBaseOrgIds(answer);
        const found = this.getSharedKnowledgeBaseOrgId(notebookId);
        if (found) return found;
        const { notebooks = [], totalSize = Infinity } = answer;
        if (notebooks.length < notebookPageSize || page * notebookPageSize >= totalSize) break;
      }
    } catch (error) {
      const message = errorMessage(error);
      log.warn('Shared KB org context lookup failed', { notebookId, message });
    }
    this.#sharedNotebookOrgLookupMissAt.set(notebookId, now());
    return null;
  }
}
