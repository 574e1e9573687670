import { FolderInput, FolderPlus, Globe, Library, Plus, Upload } from 'lucide-react';
import { useRef } from 'react';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceCapabilities } from '../use-space-capabilities.ts';
import { type OpenFolder, outermostFolder } from './browser-drive-platform.ts';
import type { DriveAction } from './use-drive-actions.tsx';

interface AddButtonsProps {
  folder: OpenFolder;
  onUpload: (files: readonly File[]) => void;
  onAction: (action: DriveAction) => void;
}

/** Offers the ways to add something to a folder. */
export function AddButtons({ folder, onUpload, onAction }: AddButtonsProps) {
  const picker = useRef<HTMLInputElement>(null);
  const { sources } = useSpaceCapabilities();
  const add = (action: 'new-folder' | 'new-link' | 'add-artifacts') => () =>
    onAction({ action, folder });
  return (
    <div className="flex gap-2">
      <FileInput ref={picker} multiple onChoose={onUpload} />
      <Menu
        align="end"
        entries={[
          { label: t('spaces.drive.newFolder'), icon: FolderPlus, onSelect: add('new-folder') },
          { label: t('spaces.drive.newLink'), icon: Globe, onSelect: add('new-link') },
          // They arrive in the outermost folder, where somebody in another one would not find them.
          ...(folder.path === outermostFolder.path
            ? [
                {
                  label: t('spaces.drive.fromTasks'),
                  icon: Library,
                  onSelect: add('add-artifacts'),
                },
              ]
            : []),
          ...sources.map((source) => ({
            label: t(`spaces.sources.${source}`),
            icon: FolderInput,
            onSelect: () => onAction({ action: 'import', source }),
          })),
        ]}
      >
        <IconButton icon={Plus} label={t('spaces.drive.add')} />
      </Menu>
      <Button icon={Upload} onClick={() => picker.current?.click()}>
        {t('spaces.drive.upload')}
      </Button>
    </div>
  );
}
