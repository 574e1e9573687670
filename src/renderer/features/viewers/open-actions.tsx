import { ExternalLink, FolderOpen, PictureInPicture2 } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useFileActions } from '#renderer/platform/viewers/use-file-actions.ts';
import type { ViewedFile } from '#renderer/platform/workbench/viewer-types.ts';

export function WindowAction({ file: { subChatId, path } }: { file: ViewedFile }) {
  const { openWindow } = useFileActions(subChatId);
  return (
    <IconButton
      icon={PictureInPicture2}
      label={t('viewer.openWindow')}
      onClick={() => openWindow(path)}
    />
  );
}

export function OpenActions({ file: { subChatId, path } }: { file: ViewedFile }) {
  const { open, showInFolder } = useFileActions(subChatId);
  return (
    <>
      <IconButton
        icon={FolderOpen}
        label={t('chat.showInFolder')}
        onClick={() => showInFolder(path)}
      />
      <IconButton icon={ExternalLink} label={t('chat.openFile')} onClick={() => open(path)} />
    </>
  );
}
