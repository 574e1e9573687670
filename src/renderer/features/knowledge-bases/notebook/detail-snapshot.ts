import type { CategoryLogger } from '#shared/logger.ts';
import type {
  Notebook,
  NotebookMember,
  NotebookSource,
  SourcePage,
} from '#shared/knowledge-bases/records.ts';
import type { NotebookPageClient } from '../notebook-page-client.ts';
import { fetchAllPages } from './fetch-all-pages.ts';
import { resolveSourceFallback } from './source-fallback.ts';

export interface DetailSnapshot {
  notebookResp: Notebook;
  sourceList: NotebookSource[];
  sourcePagination: SourcePage['pagination'] & { loadedCount: number };
  /** Null for a featured notebook, and if the members could not be read. */
  membersResp: NotebookMember[] | null;
}

interface SnapshotRequest {
  client: NotebookPageClient;
  notebookId: string;
  featured: boolean;
  selectedSourceId: string | null;
  requestId: string;
  /** Searches the notebook for the ids of its sources, for a service that lists none. */
  findSourceIds: (query: string) => Promise<string[]>;
  log: CategoryLogger;
}

const defaultPagination = { currentPage: 1, pageSize: 100 };

/** Loads a notebook with its sources and members. */
export async function KnowledgeBaseDetailSnapshot(
  request: SnapshotRequest,
): Promise<DetailSnapshot> {
  const { client, notebookId, featured, selectedSourceId, requestId, log } = request;
  let pagination: SourcePage['pagination'] = defaultPagination;
  const [notebookResp, listed, membersResp] = await Promise.all([
    featured ? client.getFeaturedNotebook(notebookId) : client.getNotebook(notebookId),
    fetchAllPages(
      async (paging) => {
        const page = await client.listSources(notebookId, paging, featured);
        if (paging.page === 1) ({ pagination } = page);
        return { ...page.pagination, sources: page.sources };
      },
      ({ sources }) => sources,
    ),
    featured ? null : client.listMembers(notebookId).catch(() => null),
  ]);
  const fallback = { client, notebookId, requestId, log };
  let sourceList = listed;
  if (selectedSourceId && !listed.some(({ id }) => id === selectedSourceId)) {
    const sourceIds = [selectedSourceId];
    const selected = await resolveSourceFallback({
      ...fallback,
      sourceIds,
      fallbackSource: 'selected',
    });
    sourceList = [...listed, ...selected];
  }
  const { sourceCount = 0 } = notebookResp;
  if (!featured && sourceList.length === 0 && sourceCount > 0) {
    sourceList = await recoverNotebookSources(request, notebookResp.title);
    pagination = { ...defaultPagination, totalSize: sourceList.length };
  }
  if (sourceList.length < sourceCount) {
    log.debug('Knowledge base detail snapshot is incomplete', {
      notebookId,
      requestId,
      sourceCount,
    });
  }
  const sourcePagination = { ...pagination, loadedCount: sourceList.length };
  return { notebookResp, sourceList, sourcePagination, membersResp };
}

async function recoverNotebookSources(
  { client, notebookId, requestId, findSourceIds, log }: SnapshotRequest,
  title: string,
): Promise<NotebookSource[]> {
  const sourceIds = title ? await findSourceIds(title).catch(() => []) : [];
  return resolveSourceFallback({
    client,
    notebookId,
    sourceIds,
    requestId,
    fallbackSource: 'retrieved',
    log,
  });
}
