import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { ViewerLoading } from '#renderer/platform/viewers/viewer-states.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import type { NotebookSource, Section } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { displayNameOf } from '../notebook/source-tree.ts';
import { useNotebookKeys } from '../use-notebook-change.ts';
import { type PreviewMode, PreviewModeToggle } from './preview-mode-toggle.tsx';
import { useSourceFailure } from './use-source-failure.ts';

const maxShownCharacters = 200_000;

interface SourceViewProps {
  notebookId: string;
  featured: boolean;
  source: NotebookSource;
  onBack: () => void;
}

/** Shows what was read from a source, or the original file. */
export function SourceView(props: SourceViewProps) {
  const { source, onBack } = props;
  const [mode, setMode] = useState<PreviewMode>('markdown');
  return (
    <>
      <MainHeader
        title={displayNameOf(source)}
        back={{ label: t('knowledgeBase.documents'), onClick: onBack }}
      >
        {source.sourceType !== 'link' && <PreviewModeToggle mode={mode} onChange={setMode} />}
      </MainHeader>
      {mode === 'markdown' ? <SourceText {...props} /> : <OriginalFile {...props} />}
    </>
  );
}

function SourceText({ notebookId, featured, source }: SourceViewProps) {
  const describeFailure = useSourceFailure();
  const { client } = useKnowledgeBase();
  const content = useQuery({
    queryKey: [...useNotebookKeys(), notebookId, 'content', source.id, source.status],
    queryFn: () => client.getSourceContent(notebookId, source.id, featured),
    enabled: source.status === 'ready',
  });
  return (
    <div className="min-h-0 flex-1 overflow-y-auto" tabIndex={0}>
      <div className="mx-auto w-full max-w-[46rem] px-6 pt-2 pb-8">
        {source.status === 'processing' && (
          <Notice tone="info">{t('knowledgeBase.status.processing')}</Notice>
        )}
        {source.status === 'failed' && <Notice tone="warning">{describeFailure(source)}</Notice>}
        {content.isLoading && <SkeletonLines label={t('design.loading')} />}
        {content.isError && (
          <ErrorState error={content.error} onRetry={() => void content.refetch()} />
        )}
        {content.data && <ReadText text={toMarkdown(content.data.sections)} />}
      </div>
    </div>
  );
}

/** Formatting the text of a whole book would block the page. */
function ReadText({ text }: { text: string }) {
  return (
    <>
      <Markdown text={text.slice(0, maxShownCharacters)} />
      {text.length > maxShownCharacters && (
        <Notice tone="info">{t('knowledgeBase.previewCut')}</Notice>
      )}
    </>
  );
}

/** Puts a heading above each page, and above each sheet, whose text does not repeat its name. */
function toMarkdown(sections: readonly Section[]): string {
  return sections
    .map(({ page, heading, text }) => {
      if (page !== undefined) return `### ${t('knowledgeBase.page', { page })}\n\n${text}`;
      return heading && !text.includes(heading) ? `### ${heading}\n\n${text}` : text;
    })
    .join('\n\n');
}

function OriginalFile({ notebookId, featured, source }: SourceViewProps) {
  const { client } = useKnowledgeBase();
  const { files } = useRpc();
  const name = displayNameOf(source);
  const cached = useQuery({
    queryKey: [...useNotebookKeys(), notebookId, 'original', source.id],
    gcTime: 0,
    queryFn: async () => {
      const { url } = await client.getSourceLink(notebookId, source.id, featured);
      const cacheKey = JSON.stringify(['knowledge-base', notebookId, source.id, source.updatedAt]);
      return files.cacheRemoteFile.mutate({ url, fileName: name, cacheKey });
    },
  });
  if (cached.isError)
    return <ErrorState error={cached.error} onRetry={() => void cached.refetch()} />;
  if (!cached.data) return <ViewerLoading />;
  const { filePath } = cached.data;
  return (
    <FileView key={filePath} file={{ subChatId: artifactSpaceSessionId, path: filePath, name }} />
  );
}
