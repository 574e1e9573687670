import { AppWindow, Download } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useOpenWithEntries } from '#renderer/platform/viewers/use-open-with.ts';
import { useSaveAs } from '#renderer/platform/viewers/use-save-as.ts';
import type { ViewedFile } from '#renderer/platform/workbench/viewer-types.ts';

const FileToolDialog = lazy(() => import('./file-tool-dialog.tsx'));

export function OpenWithButton({ file }: { file: ViewedFile }) {
  const [isOpen, setIsOpen] = useState(false);
  const [toolId, setToolId] = useState<string>();
  const entries = useOpenWithEntries(file, isOpen, setToolId);
  return (
    <>
      <Menu align="end" entries={entries} onOpenChange={setIsOpen}>
        <IconButton icon={AppWindow} label={t('fileActions.openWith')} />
      </Menu>
      {toolId !== undefined && (
        <Suspense>
          <FileToolDialog file={file} viewerId={toolId} onClose={() => setToolId(undefined)} />
        </Suspense>
      )}
    </>
  );
}

export function SaveAsButton({ file }: { file: ViewedFile }) {
  const saveAs = useSaveAs(file);
  return <IconButton icon={Download} label={t('fileActions.saveAs')} onClick={saveAs} />;
}
