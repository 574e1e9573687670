import {
  AppWindow,
  Copy,
  Download,
  ExternalLink,
  Files,
  FolderOpen,
  FolderTree,
  PictureInPicture2,
} from 'lucide-react';
import { type ReactElement, useState } from 'react';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { Menu } from '../design/menu.tsx';
import { showErrorToast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { useFileActions } from './use-file-actions.ts';
import { useOpenWithEntries } from './use-open-with.ts';
import { useSaveAs } from './use-save-as.ts';
import { useShowInTree } from './use-show-in-tree.ts';

interface FileMenuProps {
  chatId: string;
  file: ConversationFile;
  children: ReactElement;
}

/** Renders the menu of a file's card around its trigger. */
export function FileMenu({ chatId, file, children }: FileMenuProps) {
  const { subChatId, path } = file;
  const [isOpen, setIsOpen] = useState(false);
  const { open, openWindow, showInFolder, copy } = useFileActions(subChatId);
  const showInTree = useShowInTree(chatId, file);
  const programs = useOpenWithEntries(file, isOpen);
  const saveAs = useSaveAs(file);
  const copyPath = (): void => void navigator.clipboard.writeText(path).catch(showErrorToast);
  return (
    <Menu
      align="end"
      onOpenChange={setIsOpen}
      entries={[
        { label: t('chat.openFile'), icon: ExternalLink, onSelect: () => open(path) },
        {
          label: t('viewer.openWindow'),
          icon: PictureInPicture2,
          onSelect: () => openWindow(path),
        },
        { label: t('fileActions.openWith'), icon: AppWindow, entries: programs },
        { label: t('fileActions.saveAs'), icon: Download, onSelect: saveAs },
        { label: t('fileActions.showInTree'), icon: FolderTree, onSelect: showInTree },
        { label: t('chat.showInFolder'), icon: FolderOpen, onSelect: () => showInFolder(path) },
        { label: t('fileActions.copy'), icon: Files, onSelect: () => copy(path) },
        { label: t('chat.copyPath'), icon: Copy, onSelect: copyPath },
      ]}
    >
      {children}
    </Menu>
  );
}
