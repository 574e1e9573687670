import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { useNotebookKeys } from '../use-notebook-change.ts';
import { KnowledgeBaseDetailSnapshot } from './detail-snapshot.ts';

interface NotebookPlace {
  notebookId: string;
  featured: boolean;
  sourceId: string | null;
}

const readingIntervalMs = 1000;
const maxFallbackSources = 50;
const log = createPageLogger('KnowledgeBase');

/** Loads a notebook, and loads it again while the service is reading new sources. */
export function useNotebookDetail({ notebookId, featured, sourceId }: NotebookPlace) {
  const { client } = useKnowledgeBase();
  const { knowledgeBase } = useRpc();
  return useQuery({
    queryKey: [...useNotebookKeys(), notebookId, 'detail', featured, sourceId],
    refetchOnMount: 'always',
    placeholderData: (previous) => previous,
    refetchInterval: ({ state }) =>
      state.data?.sourceList.some(({ status }) => status === 'processing')
        ? readingIntervalMs
        : false,
    queryFn: async () => {
      const [snapshot, cards] = await Promise.all([
        KnowledgeBaseDetailSnapshot({
          client,
          notebookId,
          featured,
          selectedSourceId: sourceId,
          requestId: crypto.randomUUID(),
          findSourceIds: (query) =>
            knowledgeBase.retrieveSourceIds.query({
              notebookId,
              query,
              maxResults: maxFallbackSources,
            }),
          log,
        }),
        // A notebook is useful without its notes.
        featured ? [] : client.listCards(notebookId).catch(() => []),
      ]);
      return { ...snapshot, cards };
    },
  });
}

export type NotebookDetail = NonNullable<ReturnType<typeof useNotebookDetail>['data']>;
