import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { KnowledgeBase, Retrieval } from '#shared/knowledge-bases/records.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { notAuthenticated, notebookNotFound } from '../error-codes.ts';
import { getKbClient, type NotebookClient } from '../notebook-client/notebook-client.ts';
import { isFilePathReferencedByConversation } from './file-references.ts';
import {
  countRows,
  findRow,
  listRows,
  type NotebookOwner,
  replaceRows,
  updateAutoSearch,
} from './knowledge-base-rows.ts';
import { readOwnedNotebooks, readSharedNotebooks } from './paged-notebooks.ts';
import { SharedNotebookOrganizations } from './shared-organizations.ts';

interface UserContext extends NotebookOwner {
  orgId: string | undefined;
}

interface Deps {
  getClient: () => NotebookClient;
  /** Returns the user for whom the running operation acts. */
  getCurrentUserContext: () => UserContext | undefined;
  now: () => number;
  log: CategoryLogger;
}

const ownerMismatchSyncIntervalMs = 300_000;
const maxRetrievedSources = 50;
const defaultRetrievedSources = 10;

/** Keeps a copy of the list of notebooks for each identity, and searches them. */
export class KnowledgeBaseService {
  readonly organizations: SharedNotebookOrganizations;
  readonly isFilePathReferencedByConversation = isFilePathReferencedByConversation;
  readonly #deps: Deps;
  readonly #changes = new Emitter();
  readonly #syncs = new SingleFlight<string, void>();
  #lastOwnerMismatchSyncAt = 0;

  /** Fires when the list of notebooks or one of their flags may have changed. */
  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.organizations = new SharedNotebookOrganizations(deps);
  }

  getCurrentUserContext(): UserContext | undefined {
    return this.#deps.getCurrentUserContext();
  }

  getLocalKnowledgeBases(): KnowledgeBase[] {
    const { log } = this.#deps;
    const owner = this.getCurrentUserContext();
    if (!owner) {
      log.debug('getLocalKnowledgeBases skipped: no authenticated user');
      return [];
    }
    const rows = listRows(owner);
    const totalRows = rows.length === 0 ? countRows() : 0;
    if (totalRows > 0) {
      log.warn('Knowledge base ownerId mismatch: DB has rows but none match current user', {
        currentOwnerId: owner.ownerId,
        totalRows,
      });
    }
    return rows;
  }

  /** Unlike `getLocalKnowledgeBases`, this logs nothing, so it can be called for every listing of tools. */
  hasKnowledgeBases(): boolean {
    const owner = this.getCurrentUserContext();
    return owner !== undefined && listRows(owner).length > 0;
  }

  getLocalKnowledgeBaseSource(notebookId: string): KnowledgeBase['source'] | undefined {
    const owner = this.getCurrentUserContext();
    return owner && findRow(owner, notebookId)?.source;
  }

  /** Reads the notebooks of an identity that has none here, while others have. Never throws. */
  async maybeRecoverFromOwnerMismatch(): Promise<void> {
    const { now, log } = this.#deps;
    try {
      const owner = this.getCurrentUserContext();
      if (!owner) return;
      const totalRows = countRows();
      if (totalRows === 0 || listRows(owner).length > 0) return;
      if (now() - this.#lastOwnerMismatchSyncAt < ownerMismatchSyncIntervalMs) return;
      // Set before the sync, so that a failing one is not repeated at once.
      this.#lastOwnerMismatchSyncAt = now();
      log.warn('Knowledge base owner mismatch detected, triggering auto-sync', {
        currentOwnerId: owner.ownerId,
        totalRows,
      });
      await this.syncFromRemote();
    } catch (error) {
      log.warn('Auto-sync after owner mismatch failed', { error: errorMessage(error) });
    }
  }

  /** Makes the current user's rows match the notebook service. Incomplete lists change nothing. */
  syncFromRemote(): Promise<void> {
    const owner = this.getCurrentUserContext();
    if (!owner) return Promise.reject(notAuthenticated());
    return this.#syncs.run(owner.identityKey, async () => {
      const { getClient, log } = this.#deps;
      const client = getClient();
      const owned = await readOwnedNotebooks(client, owner.orgId, log);
      const shared = await readSharedNotebooks(client, log);
      this.organizations.rememberSharedKnowledgeBaseOrgIds({
        notebooks: shared.notebooks.map((notebook) => ({ notebook })),
      });
      const ownIds = new Set(owned.notebooks.map(({ id }) => id));
      const listed = [
        ...owned.notebooks.map(({ id, title }) => ({ id, title, source: 'owned' as const })),
        ...shared.notebooks
          .filter(({ id }) => !ownIds.has(id))
          .map(({ id, title }) => ({ id, title, source: 'shared' as const })),
      ];
      const isComplete = owned.isComplete && shared.isComplete;
      replaceRows(owner, listed, { keepsOthers: !isComplete });
      this.#changes.emit();
    });
  }

  /** Reads the notebooks again after a change. A failure is logged: the change itself has succeeded. */
  async syncAfterChange(): Promise<void> {
    const key = this.getCurrentUserContext()?.identityKey;
    try {
      // A sync that began before the change may have missed it.
      if (key && this.#syncs.isRunning(key)) await this.syncFromRemote().catch(() => {});
      await this.syncFromRemote();
    } catch (error) {
      this.#deps.log.warn('Failed to sync the notebooks after a change', {
        error: errorMessage(error),
      });
    }
  }

  /** Returns the passages of one notebook that answer the query, best first. */
  async retrieve(notebookId: string, query: string, limit: number): Promise<Retrieval> {
    const user = this.getCurrentUserContext();
    if (!user) throw notAuthenticated();
    const isOwned = this.getLocalKnowledgeBaseSource(notebookId) === 'owned';
    const sharedOrgId = isOwned
      ? null
      : await this.organizations.ensureSharedKnowledgeBaseOrgId(notebookId);
    return this.#deps
      .getClient()
      .retrieveNotebookContext(
        notebookId,
        { query, topK: limit, maxResults: limit },
        { orgId: sharedOrgId ?? user.orgId, userId: user.ownerId },
      );
  }

  /** Returns the ids of the sources that match the query, for a notebook whose source list came back empty. */
  async retrieveSourceIdsForNotebookFallback(
    notebookId: string,
    { query, maxResults }: { query: string; maxResults?: number },
  ): Promise<string[]> {
    const id = notebookId.trim();
    if (!id) return [];
    return getUniqueRetrieveSourceIds(
      await this.retrieve(id, query, getSafeSourceFallbackRetrieveLimit(maxResults)),
    );
  }

  async setAutoSearch(notebookId: string, enabled: boolean): Promise<void> {
    const owner = this.getCurrentUserContext();
    if (!owner) throw notAuthenticated();
    if (!updateAutoSearch(owner, notebookId, enabled)) {
      this.#deps.log.warn(
        'Knowledge base auto-search update missed local cache, syncing before retry',
        { notebookId, ownerId: owner.ownerId },
      );
      await this.syncFromRemote();
      if (!updateAutoSearch(owner, notebookId, enabled)) throw notebookNotFound(notebookId);
    }
    this.#changes.emit();
  }
}

function getUniqueRetrieveSourceIds({ passages }: Retrieval): string[] {
  return [...new Set(passages.map(({ sourceId }) => sourceId))];
}

function getSafeSourceFallbackRetrieveLimit(limit = defaultRetrievedSources): number {
  const whole = Number.isFinite(limit) ? Math.floor(limit) : defaultRetrievedSources;
  return Math.min(maxRetrievedSources, Math.max(1, whole));
}

function readCurrentUserContext(): UserContext | undefined {
  const user = getAuthManagerV2().getUser();
  if (!user) return undefined;
  try {
    const { identityKey } = getChatIdentityScope() ?? captureLocalIdentityScope();
    return { identityKey, ownerId: user.id, orgId: user.orgId ?? undefined };
  } catch {
    // Nobody is signed in.
    return undefined;
  }
}

let service: KnowledgeBaseService | undefined;

export function getKnowledgeBaseService(): KnowledgeBaseService {
  return (service ??= new KnowledgeBaseService({
    getClient: getKbClient,
    getCurrentUserContext: readCurrentUserContext,
    now: Date.now,
    log: createCategoryLogger('KnowledgeBase'),
  }));
}
