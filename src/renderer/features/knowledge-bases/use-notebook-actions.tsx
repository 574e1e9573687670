import { Pencil, Trash2, Users } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import type { MenuItem } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { Notebook } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from './knowledge-base-context.tsx';
import { MembersDialog } from './members/members-dialog.tsx';
import { TitleDialog } from './title-dialog.tsx';
import { useNotebookChange } from './use-notebook-change.ts';

/** Returns the menu of a knowledge base that the user owns, and the dialogs that it opens. */
export function useNotebookActions(onDeleted?: () => void) {
  const { client } = useKnowledgeBase();
  const [open, setOpen] = useState<{ dialog: 'rename' | 'members'; notebook: Notebook }>();
  const removal = useNotebookChange((id: string) => client.deleteNotebook(id), {
    showsFailure: false,
  });
  const close = (): void => setOpen(undefined);

  const remove = async ({ id, title }: Notebook): Promise<void> => {
    const isAgreed = await confirm({
      title: t('knowledgeBase.delete.title', { name: title }),
      text: t('knowledgeBase.delete.text'),
      action: t('knowledgeBase.delete'),
      isDangerous: true,
    });
    if (isAgreed) removal.mutate(id, { onSuccess: onDeleted });
  };
  const listActions = (notebook: Notebook): MenuItem[] =>
    notebook.role === 'owner'
      ? [
          {
            label: t('knowledgeBase.rename'),
            icon: Pencil,
            onSelect: () => setOpen({ dialog: 'rename', notebook }),
          },
          {
            label: t('knowledgeBase.members'),
            icon: Users,
            onSelect: () => setOpen({ dialog: 'members', notebook }),
          },
          {
            label: t('knowledgeBase.delete'),
            icon: Trash2,
            isDangerous: true,
            onSelect: () => void remove(notebook),
          },
        ]
      : [];

  let dialog: ReactNode;
  if (open?.dialog === 'members') {
    dialog = <MembersDialog notebook={open.notebook} onClose={close} />;
  } else if (open) {
    const { id, title } = open.notebook;
    dialog = (
      <TitleDialog
        heading={t('knowledgeBase.rename')}
        action={t('knowledgeBase.save')}
        title={title}
        onSave={(next) => client.renameNotebook(id, next)}
        onClose={close}
      />
    );
  }
  return { listActions, dialog };
}
