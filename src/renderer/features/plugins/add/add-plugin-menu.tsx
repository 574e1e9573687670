import { useMutation } from '@tanstack/react-query';
import { FileArchive, FolderOpen, Link, Plus } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { LinkDialog } from '#renderer/platform/market/link-dialog.tsx';
import type { SelectedPluginPackage } from '#shared/extension-market/plugin-records.ts';
import { ChosenPluginDialog } from './chosen-plugin-dialog.tsx';

interface AddPluginMenuProps {
  onInstalled: (folderName: string) => void;
  /** Shows a plugin that somebody has shared. */
  onShared: (shareId: string) => void;
}

/** Installs a plugin from a link, a file or a folder, after the user has seen what it is. */
export function AddPluginMenu({ onInstalled, onShared }: AddPluginMenuProps) {
  const { plugins } = useRpc();
  const [isLinkOpen, setIsLinkOpen] = useState(false);
  const [chosen, setChosen] = useState<SelectedPluginPackage>();
  const select = useMutation({
    meta: { showsFailure: true },
    mutationFn: (kind: 'file' | 'folder') => plugins.selectPackage.mutate({ kind }),
    onSuccess: (selected) => selected && setChosen(selected),
    onError: (error) => showExtensionFailure(error, 'extensions.refused.invalid'),
  });
  return (
    <>
      <Menu
        align="end"
        entries={[
          { icon: Link, label: t('plugins.add.link'), onSelect: () => setIsLinkOpen(true) },
          {
            icon: FileArchive,
            label: t('plugins.add.file'),
            onSelect: () => select.mutate('file'),
          },
          {
            icon: FolderOpen,
            label: t('plugins.add.folder'),
            onSelect: () => select.mutate('folder'),
          },
        ]}
      >
        <Button icon={Plus} kind="primary" isBusy={select.isPending}>
          {t('plugins.add')}
        </Button>
      </Menu>
      {isLinkOpen && (
        <LinkDialog
          download={plugins.selectPackageFromUrl.mutate}
          failure="extensions.refused.invalid"
          onDownloaded={(selected) => selected && setChosen(selected)}
          onShared={onShared}
          onClose={() => setIsLinkOpen(false)}
        />
      )}
      {chosen && (
        <ChosenPluginDialog
          key={chosen.selectionId}
          chosen={chosen}
          onClose={() => setChosen(undefined)}
          onInstalled={(folderName) => {
            setChosen(undefined);
            onInstalled(folderName);
          }}
        />
      )}
    </>
  );
}
