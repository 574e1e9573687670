import { AppWindow, Download } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useOpenWithEntries } from '#renderer/platform/viewers/use-open-with.ts';
import { useSaveAs } from '#renderer/platform/viewers/use-save-as.ts';
import type { ViewedFile } from '#renderer/platform/workbench/viewer-types.ts';

export function OpenWithButton({ file }: { file: ViewedFile }) {
  const [isOpen, setIsOpen] = useState(false);
  const entries = useOpenWithEntries(file, isOpen);
  return (
    <Menu align="end" entries={entries} onOpenChange={setIsOpen}>
      <IconButton icon={AppWindow} label={t('fileActions.openWith')} />
    </Menu>
  );
}

export function SaveAsButton({ file }: { file: ViewedFile }) {
  const saveAs = useSaveAs(file);
  return <IconButton icon={Download} label={t('fileActions.saveAs')} onClick={saveAs} />;
}
