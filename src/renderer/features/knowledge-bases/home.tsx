import { useQuery } from '@tanstack/react-query';
import { BookMarked, Ellipsis, Plus } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { Notebook } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from './knowledge-base-context.tsx';
import { fetchAllPages } from './notebook/fetch-all-pages.ts';
import { toKnowledgeBasePath } from './routes.ts';
import { TitleDialog } from './title-dialog.tsx';
import { useActionMenu } from './use-action-menu.ts';
import { useNotebookActions } from './use-notebook-actions.tsx';
import { useNotebookKeys } from './use-notebook-change.ts';

/** Lists the user's knowledge bases, those that others share with them, and the featured ones. */
export function KnowledgeBaseHome() {
  const { client, navigate } = useKnowledgeBase();
  const list = useNotebooks();
  const [isCreating, setIsCreating] = useState(false);
  const { owned = [], shared = [], featured = [] } = list.data ?? {};
  const isEmpty = owned.length + shared.length + featured.length === 0;
  const createButton = (
    <Button kind="primary" icon={Plus} onClick={() => setIsCreating(true)}>
      {t('knowledgeBase.create')}
    </Button>
  );
  const create = async (title: string): Promise<void> => {
    const view = mainNavigation.getCurrent();
    const { id } = await client.createNotebook(title);
    // The user may have gone elsewhere meanwhile.
    if (mainNavigation.getCurrent() !== view) return;
    navigate(toKnowledgeBasePath({ notebookId: id, featured: false, sourceId: null }));
  };
  return (
    <>
      <MainHeader title={t('knowledgeBase.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-4xl flex-1 flex-col px-6 pt-2 pb-8">
          {list.isPending && <SkeletonLines label={t('design.loading')} />}
          {list.isError && <ErrorState error={list.error} onRetry={() => void list.refetch()} />}
          {list.isSuccess && isEmpty && (
            <EmptyState
              icon={BookMarked}
              title={t('knowledgeBase.empty')}
              text={t('knowledgeBase.text')}
            >
              {createButton}
            </EmptyState>
          )}
          {list.isSuccess && !isEmpty && (
            <>
              <PageIntro text={t('knowledgeBase.text')}>{createButton}</PageIntro>
              <NotebookList label={t('knowledgeBase.owned')} notebooks={owned} />
              <NotebookList label={t('knowledgeBase.shared')} notebooks={shared} />
              <NotebookList label={t('knowledgeBase.featured')} notebooks={featured} isFeatured />
            </>
          )}
        </div>
      </div>
      {isCreating && (
        <TitleDialog
          heading={t('knowledgeBase.create')}
          action={t('knowledgeBase.create.action')}
          onSave={create}
          onClose={() => setIsCreating(false)}
        />
      )}
    </>
  );
}

function useNotebooks() {
  const { client } = useKnowledgeBase();
  return useQuery({
    queryKey: [...useNotebookKeys(), 'all'],
    refetchOnMount: 'always',
    queryFn: async () => {
      const [owned, shared, featured] = await Promise.all([
        fetchAllPages(client.listNotebooks, ({ notebooks = [] }) => notebooks),
        fetchAllPages(client.listSharedNotebooks, ({ notebooks = [] }) =>
          notebooks.flatMap(({ notebook }) => notebook ?? []),
        ),
        // They are an extra, and not every service has them.
        fetchAllPages(client.listFeaturedNotebooks, ({ notebooks = [] }) => notebooks).catch(
          () => [],
        ),
      ]);
      return { owned, shared, featured };
    },
  });
}

interface NotebookListProps {
  label: string;
  notebooks: readonly Notebook[];
  isFeatured?: boolean;
}

function NotebookList({ label, notebooks, isFeatured = false }: NotebookListProps) {
  const { navigate } = useKnowledgeBase();
  const { listActions, dialog } = useNotebookActions();
  const { openActionMenuId, handleActionMenuOpenChange } = useActionMenu();
  if (notebooks.length === 0) return null;
  return (
    <>
      <List label={label}>
        {notebooks.map((notebook) => {
          const { id, title, sourceCount: count = 0, updatedAt } = notebook;
          const date = updatedAt && formatDay(new Date(updatedAt));
          const actions = isFeatured ? [] : listActions(notebook);
          const route = { notebookId: id, featured: isFeatured, sourceId: null };
          return (
            <ListRow
              key={id}
              title={title || t('knowledgeBase.emptyContents')}
              text={[t('knowledgeBase.sourceCount', { count }), date].filter(Boolean).join(' · ')}
              onOpen={() => navigate(toKnowledgeBasePath(route))}
            >
              {actions.length > 0 && (
                <Menu
                  entries={actions}
                  align="end"
                  isOpen={openActionMenuId === id}
                  onOpenChange={(isOpen) => handleActionMenuOpenChange(id, isOpen)}
                >
                  <IconButton icon={Ellipsis} label={t('knowledgeBase.actions', { name: title })} />
                </Menu>
              )}
            </ListRow>
          );
        })}
      </List>
      {dialog}
    </>
  );
}
