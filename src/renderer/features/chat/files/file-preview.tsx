import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { CodeBlock } from '#renderer/platform/design/markdown/code-block.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { useConversation } from '../conversation/use-conversation.ts';
import { PdfFrame } from './pdf-frame.tsx';
import { readCsv } from './documents/read-csv.ts';
import { readSlides } from './documents/read-slides.ts';
import { readWord } from './documents/read-word.ts';
import { readWorkbook } from './documents/read-workbook.ts';
import { SheetsView } from './sheets-view.tsx';
import { WebPageFrame } from './web-page-frame.tsx';

/** Shows a file's content with the viewer for its type. Scripts in the file never run. */
export function FilePreview({ name, path }: { name: string; path: string }) {
  const { subChatId } = useConversation();
  const extension = name.split('.').at(-1)?.toLowerCase() ?? '';
  switch (extension) {
    case 'png':
    case 'jpg':
    case 'jpeg':
    case 'gif':
    case 'webp':
    case 'svg':
    case 'bmp':
      return (
        <img
          src={localFileAddress(path, subChatId)}
          alt={name}
          className="mx-auto max-h-[65vh] rounded-control"
        />
      );
    case 'pdf':
      return (
        <DocumentPreview path={path} read={async (bytes) => bytes}>
          {(bytes) => <PdfFrame name={name} bytes={bytes} />}
        </DocumentPreview>
      );
    case 'xlsx':
      return (
        <DocumentPreview path={path} read={readWorkbook}>
          {(sheets) => <SheetsView sheets={sheets} />}
        </DocumentPreview>
      );
    case 'docx':
      return (
        <DocumentPreview path={path} read={readWord}>
          {(text) => <Markdown text={text} />}
        </DocumentPreview>
      );
    case 'pptx':
      return (
        <DocumentPreview path={path} read={readSlides}>
          {(text) => <Markdown text={text} />}
        </DocumentPreview>
      );
    case 'csv':
    case 'tsv':
      return (
        <TextPreview path={path}>
          {(text) => <SheetsView sheets={[{ name, rows: readCsv(text) }]} />}
        </TextPreview>
      );
    case 'html':
    case 'htm':
      return (
        <TextPreview path={path}>
          {(text) => <WebPageFrame name={name} source={text} />}
        </TextPreview>
      );
    case 'md':
      return <TextPreview path={path}>{(text) => <Markdown text={text} />}</TextPreview>;
    default:
      return (
        <TextPreview path={path}>
          {(text) => <CodeBlock code={text} language={extension} />}
        </TextPreview>
      );
  }
}

interface TextPreviewProps {
  path: string;
  children: (text: string) => ReactNode;
}

function TextPreview({ path, children }: TextPreviewProps) {
  const { subChatId } = useConversation();
  const { files } = useRpc();
  const preview = useQuery(files.loadPreview.queryOptions({ subChatId, path, view: 'document' }));
  if (preview.isPending) return <SkeletonLines label={t('design.loading')} count={5} />;
  if (preview.data?.state !== 'ready') return <NoPreview error={preview.error} />;
  const { content, isComplete } = preview.data;
  return (
    <>
      {children(content)}
      {!isComplete && <p className="mt-3 text-muted">{t('chat.previewCut')}</p>}
    </>
  );
}

interface DocumentPreviewProps<Content> {
  path: string;
  read: (bytes: Uint8Array<ArrayBuffer>) => Promise<Content>;
  children: (content: Content) => ReactNode;
}

function DocumentPreview<Content>({ path, read, children }: DocumentPreviewProps<Content>) {
  const { subChatId } = useConversation();
  const { files } = useRpc();
  const place = { subChatId, path };
  const document = useQuery({
    queryKey: files.readDocument.queryKey(place),
    queryFn: async () => read(await files.readDocument.query(place)),
    // The content is not cached, because it can be large and may change.
    gcTime: 0,
  });
  if (document.isPending) return <SkeletonLines label={t('design.loading')} count={5} />;
  if (document.isError) return <NoPreview error={document.error} />;
  return children(document.data);
}

function NoPreview({ error }: { error: unknown }) {
  const isGone = readFailureCode(error) === 'FILE_NOT_FOUND';
  return (
    <p className="py-8 text-center text-muted">{t(isGone ? 'chat.fileGone' : 'chat.noPreview')}</p>
  );
}
