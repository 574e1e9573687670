import { useQuery } from '@tanstack/react-query';
import { ExternalLink, FolderOpen } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { CodeBlock } from '#renderer/platform/design/markdown/code-block.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useConversation } from '../conversation/use-conversation.ts';
import { useFileActions } from './use-file-actions.ts';

interface FilePreviewDialogProps {
  name: string;
  path: string;
  onClose: () => void;
}

/** A look into a file without leaving the conversation. */
export function FilePreviewDialog({ name, path, onClose }: FilePreviewDialogProps) {
  const files = useFileActions();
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
      <FilePreview name={name} path={path} />
    </Dialog>
  );
}

function FilePreview({ name, path }: { name: string; path: string }) {
  const extension = name.split('.').at(-1)?.toLowerCase() ?? '';
  if (['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp'].includes(extension)) {
    return (
      <img
        src={localFileAddress(path)}
        alt={name}
        className="mx-auto max-h-[65vh] rounded-control"
      />
    );
  }
  return <TextPreview path={path} extension={extension} />;
}

function TextPreview({ path, extension }: { path: string; extension: string }) {
  const { subChatId } = useConversation();
  const { files } = useRpc();
  const preview = useQuery(files.loadPreview.queryOptions({ subChatId, path, view: 'document' }));
  if (preview.isPending) return <SkeletonLines label={t('design.loading')} count={5} />;
  if (preview.data?.state !== 'ready') {
    const isGone = preview.data?.state === 'failed' && preview.data.reason === 'not-found';
    return (
      <p className="py-8 text-center text-muted">
        {t(isGone ? 'chat.fileGone' : 'chat.noPreview')}
      </p>
    );
  }
  const { content, isComplete } = preview.data;
  return (
    <>
      {extension === 'md' ? (
        <Markdown text={content} />
      ) : (
        <CodeBlock code={content} language={extension} />
      )}
      {!isComplete && <p className="mt-3 text-muted">{t('chat.previewCut')}</p>}
    </>
  );
}
