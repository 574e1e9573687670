import { Files, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useFileDrop } from '#renderer/platform/composer/use-file-drop.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { NotebookSource } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { CardList } from '../sources/card-list.tsx';
import { SourceList } from '../sources/source-list.tsx';
import { AddMenu } from '../uploads/add-menu.tsx';
import { DropOverlay } from '../uploads/drop-overlay.tsx';
import { isHidden, listDroppedFiles } from '../uploads/dropped-files.ts';
import { UploadProgressToast } from '../uploads/upload-progress-toast.tsx';
import { useUploads } from '../uploads/use-uploads.ts';
import { useNotebookChange } from '../use-notebook-change.ts';
import { AskForm } from './ask-form.tsx';
import { AutoSearchSetting } from './auto-search-setting.tsx';
import { ContentToolbar } from './content-toolbar.tsx';
import { type DeleteTarget, describeDeleteConfirm } from './delete-confirm.ts';
import type { NotebookDetail } from './use-notebook-detail.ts';

interface NotebookContentProps {
  detail: NotebookDetail;
  canEdit: boolean;
  isRefreshing: boolean;
  onRefresh: () => void;
  onOpen: (source: NotebookSource) => void;
}

export function NotebookContent(props: NotebookContentProps) {
  const { detail, canEdit, isRefreshing, onRefresh, onOpen } = props;
  const { notebookResp: notebook, sourceList: sources, cards } = detail;
  const isEmpty = sources.length === 0 && cards.length === 0;
  const [filter, setFilter] = useState('');
  const { upload, start, cancel, dismiss } = useUploads(notebook.id);
  const isHovering = useDroppedFiles(canEdit, start);
  const { selected, select, remove } = useDeletion(notebook.id);
  const { client } = useKnowledgeBase();
  const retry = useNotebookChange((id: string) => client.retrySource(notebook.id, id));
  const cardIds = cards.map(({ id }) => id).filter((id) => selected.has(id));
  const sourceIds = sources.map(({ id }) => id).filter((id) => selected.has(id));
  const count = cardIds.length + sourceIds.length;
  const removeSelected = (): void => {
    const areCards = sourceIds.length === 0;
    void remove({ kind: areCards ? 'cards' : 'sources', ids: [...sourceIds, ...cardIds] });
  };
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-[46rem] flex-1 flex-col px-6 pt-2 pb-8">
          {!isEmpty && <AskForm notebook={notebook} />}
          <ContentToolbar
            hasContent={sources.length > 0}
            filter={filter}
            onFilter={setFilter}
            isRefreshing={isRefreshing}
            onRefresh={onRefresh}
          >
            {canEdit && <AddMenu notebookId={notebook.id} onFiles={(files) => void start(files)} />}
          </ContentToolbar>
          {count > 0 && (
            <div className="mb-3 flex items-center gap-3">
              <span className="text-muted">{t('knowledgeBase.selected', { count })}</span>
              <Button size="small" icon={Trash2} onClick={removeSelected}>
                {t('knowledgeBase.delete')}
              </Button>
            </div>
          )}
          {sources.length === 0 ? (
            <EmptyState
              icon={Files}
              title={t('knowledgeBase.documents.empty')}
              text={canEdit ? t('knowledgeBase.documents.emptyText') : undefined}
            />
          ) : (
            <SourceList
              sources={sources}
              filter={filter.trim()}
              canEdit={canEdit}
              selected={selected}
              onSelect={select}
              onOpen={onOpen}
              onDelete={(source) => void remove({ source })}
              onRetry={({ id }) => retry.mutate(id)}
            />
          )}
          {cards.length > 0 && (
            <CardList
              notebookId={notebook.id}
              cards={cards}
              canEdit={canEdit}
              selected={selected}
              onSelect={select}
              onDelete={(card) => void remove({ kind: 'card', card })}
            />
          )}
          {!isEmpty && <AutoSearchSetting notebookId={notebook.id} />}
        </div>
      </div>
      {isHovering && canEdit && <DropOverlay title={notebook.title} />}
      <UploadProgressToast upload={upload} onCancel={cancel} onDismiss={dismiss} />
    </div>
  );
}

/** Adds what the user drops, without hidden files. Returns true while files are dragged over the window. */
function useDroppedFiles(
  canEdit: boolean,
  start: (files: readonly File[]) => Promise<void>,
): boolean {
  const add = async (transfer: DataTransfer): Promise<void> => {
    try {
      await start((await listDroppedFiles(transfer)).filter((file) => !isHidden(file)));
    } catch (error) {
      showErrorToast(error);
    }
  };
  return useFileDrop((_files, transfer) => {
    if (canEdit) void add(transfer);
  });
}

function useDeletion(notebookId: string) {
  const { client } = useKnowledgeBase();
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const deletion = useNotebookChange(
    (ids: readonly string[]) => client.deleteSources(notebookId, ids),
    { showsFailure: false },
  );
  const select = (id: string, isSelected: boolean): void =>
    setSelected((before) => {
      const after = new Set(before);
      if (isSelected) after.add(id);
      else after.delete(id);
      return after;
    });
  const remove = async (target: DeleteTarget): Promise<void> => {
    const isAgreed = await confirm({
      title: t('knowledgeBase.deleteConfirm.title'),
      text: describeDeleteConfirm(target, t),
      action: t('knowledgeBase.delete'),
      isDangerous: true,
    });
    if (isAgreed) deletion.mutate(listIds(target));
  };
  return { selected, select, remove };
}

function listIds(target: DeleteTarget): readonly string[] {
  if ('source' in target) return [target.source.id];
  return target.kind === 'card' ? [target.card.id] : target.ids;
}
