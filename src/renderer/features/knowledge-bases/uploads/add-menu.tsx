import { useQuery } from '@tanstack/react-query';
import { FileText, Folder, Globe, Plus, StickyNote } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { useNotebookKeys } from '../use-notebook-change.ts';
import { isHidden } from './dropped-files.ts';
import { LinkDialog, NoteDialog } from './source-dialogs.tsx';
import { buildUploadAccept } from './upload-method.ts';

interface AddMenuProps {
  notebookId: string;
  onFiles: (files: File[]) => void;
}

/** The button that adds files, folders, web pages and notes. */
export function AddMenu({ notebookId, onFiles }: AddMenuProps) {
  const { client } = useKnowledgeBase();
  const [dialog, setDialog] = useState<'link' | 'note'>();
  const files = useRef<HTMLInputElement>(null);
  const folder = useRef<HTMLInputElement>(null);
  const config = useQuery({
    queryKey: [...useNotebookKeys(), 'upload-config'],
    queryFn: client.getUploadConfig,
  });
  const close = (): void => setDialog(undefined);
  const dialogs: Record<'link' | 'note', ReactNode> = {
    link: <LinkDialog notebookId={notebookId} onClose={close} />,
    note: <NoteDialog notebookId={notebookId} onClose={close} />,
  };
  const picker = {
    type: 'file',
    hidden: true,
    multiple: true,
    onChange: ({ target }: { target: HTMLInputElement }) => {
      onFiles([...(target.files ?? [])].filter((file) => !isHidden(file)));
      // The same files can be chosen again.
      target.value = '';
    },
  };
  return (
    <>
      <Menu
        align="end"
        entries={[
          {
            label: t('knowledgeBase.addFiles'),
            icon: FileText,
            onSelect: () => files.current?.click(),
          },
          {
            label: t('knowledgeBase.addFolder'),
            icon: Folder,
            onSelect: () => folder.current?.click(),
          },
          {
            label: t('knowledgeBase.addLink'),
            icon: Globe,
            onSelect: () => setDialog('link'),
          },
          {
            label: t('knowledgeBase.addNote'),
            icon: StickyNote,
            onSelect: () => setDialog('note'),
          },
        ]}
      >
        <Button kind="primary" icon={Plus}>
          {t('knowledgeBase.add')}
        </Button>
      </Menu>
      <input {...picker} ref={files} accept={config.data && buildUploadAccept(config.data)} />
      <input {...picker} ref={folder} webkitdirectory="" />
      {dialog && dialogs[dialog]}
    </>
  );
}
