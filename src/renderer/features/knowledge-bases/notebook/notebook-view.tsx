import { Ellipsis } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { toKnowledgeBasePath } from '../routes.ts';
import { SourceView } from '../sources/source-view.tsx';
import { useNotebookActions } from '../use-notebook-actions.tsx';
import { NotebookContent } from './notebook-content.tsx';
import { useNotebookDetail } from './use-notebook-detail.ts';

interface NotebookViewProps {
  notebookId: string;
  featured: boolean;
  sourceId: string | null;
}

/** Shows a notebook with its documents and notes, or one of the documents. */
export function NotebookView({ notebookId, featured, sourceId }: NotebookViewProps) {
  const { navigate, basePath } = useKnowledgeBase();
  const detail = useNotebookDetail({ notebookId, featured, sourceId });
  const goHome = (): void => navigate(basePath);
  const { listActions, dialog } = useNotebookActions(goHome);
  const open = (id: string | null): void =>
    navigate(toKnowledgeBasePath({ notebookId, featured, sourceId: id }));
  const notebook = detail.data?.notebookResp;
  const source = detail.data?.sourceList.find(({ id }) => id === sourceId);
  if (source) {
    return (
      <SourceView
        key={source.id}
        notebookId={notebookId}
        featured={featured}
        source={source}
        onBack={() => open(null)}
      />
    );
  }
  const actions = notebook && !featured ? listActions(notebook) : [];
  return (
    <>
      <MainHeader
        title={notebook?.title ?? t('knowledgeBase.title')}
        back={{ label: t('knowledgeBase.back'), onClick: goHome }}
        menu={
          notebook &&
          actions.length > 0 && (
            <Menu entries={actions}>
              <IconButton
                icon={Ellipsis}
                label={t('knowledgeBase.actions', { name: notebook.title })}
              />
            </Menu>
          )
        }
      />
      {detail.isPending && (
        <div className="mx-auto w-full max-w-[46rem] px-6 pt-2">
          <SkeletonLines label={t('design.loading')} />
        </div>
      )}
      {detail.isError && !detail.data && (
        <ErrorState error={detail.error} onRetry={() => void detail.refetch()} />
      )}
      {detail.data && (
        <NotebookContent
          detail={detail.data}
          canEdit={!featured && detail.data.notebookResp.role !== 'viewer'}
          isRefreshing={detail.isFetching}
          onRefresh={() => void detail.refetch()}
          onOpen={(opened) => open(opened.id)}
        />
      )}
      {dialog}
    </>
  );
}
