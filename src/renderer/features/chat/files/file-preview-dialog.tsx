import { ExternalLink, FolderOpen } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { useConversation } from '../conversation/use-conversation.ts';
import { FilePreview } from './file-preview.tsx';
import { useFileActions } from './use-file-actions.ts';

interface FilePreviewDialogProps {
  name: string;
  path: string;
  onClose: () => void;
}

/** Previews a file in a dialog above the conversation. */
export function FilePreviewDialog({ name, path, onClose }: FilePreviewDialogProps) {
  const { subChatId } = useConversation();
  const files = useFileActions(subChatId);
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={name}
      width="wide"
      footer={
        <>
          <Button icon={FolderOpen} onClick={() => files.showInFolder(path)}>
            {t('chat.showInFolder')}
          </Button>
          <Button kind="primary" icon={ExternalLink} onClick={() => files.open(path)}>
            {t('chat.openFile')}
          </Button>
        </>
      }
    >
      <ErrorBoundary>
        <FilePreview key={path} name={name} path={path} />
      </ErrorBoundary>
    </Dialog>
  );
}
