import { FileX } from 'lucide-react';
import { Suspense, useState } from 'react';
import { resolveFileViewers } from '#shared/files/file-viewers.ts';
import type { WatchedFile } from '#shared/files/viewed-files.ts';
import {
  sourceOfFile,
  type AnnotationTarget,
  type PreviewReference,
} from '../annotations/reference.ts';
import { Button } from '../design/button.tsx';
import { EmptyState } from '../design/states.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { useSubscription } from '../rpc/use-subscription.ts';
import { contributionRegistry } from '../workbench/contributions.ts';
import { ErrorBoundary } from '../workbench/error-boundary.tsx';
import { AfterCrash } from './after-crash.tsx';
import { MarkBar } from './mark-bar.tsx';
import { ViewerToolbarHost } from '../workbench/toolbar-host.ts';
import { ViewerToolbar } from './toolbar/viewer-toolbar.tsx';
import { useMark } from './use-mark.ts';
import { ViewerLoading, ViewerProblem, ViewerUnavailablePanel } from './viewer-states.tsx';
import type { FileViewer, ViewedFile, ViewerPages } from '../workbench/viewer-types.ts';

interface FileViewProps {
  file: ViewedFile;
  focused?: PreviewReference;
  /** Receives what the user has marked and commented. Without it, nothing can be marked. */
  onAnnotate?: (reference: PreviewReference) => void;
}

/** Shows a file in the viewer for its type, under a toolbar, and follows its changes. Key it by the path. */
export function FileView({ file, focused, onAnnotate }: FileViewProps) {
  const watched = useWatchedFile(file);
  const { viewers, viewer, select } = useViewerChoice(file, focused);
  const [toolbar] = useState(() => new ViewerToolbarHost());
  const [pages, setPages] = useState<ViewerPages>();
  const mark = useMark(file);

  const annotate = (target: AnnotationTarget, comment: string): void => {
    const source = sourceOfFile(file.path, file.name);
    onAnnotate?.({ id: crypto.randomUUID(), source, target, comment });
    mark.remove();
  };

  const renderContent = () => {
    if (!watched) return <ViewerLoading />;
    if (watched.state === 'failed') return <ViewerProblem file={file} error={watched.error} />;
    if (watched.state === 'missing') return <EmptyState icon={FileX} title={t('chat.fileGone')} />;
    if (!viewer) return <ViewerUnavailablePanel item={file} />;
    const offerRetry = (retry: () => void) => (
      <ViewerUnavailablePanel item={file} failed retry={retry} />
    );
    return (
      <AfterCrash key={viewer.id} subject={`${viewer.id} ${file.path}`} fallback={offerRetry}>
        <ErrorBoundary
          subject={`${viewer.id} ${watched.version}`}
          fallback={(_error, retry) => offerRetry(retry)}
        >
          <Suspense fallback={<ViewerLoading />}>
            <viewer.component
              file={{ ...file, ...watched }}
              toolbar={toolbar}
              focused={focused}
              onMark={mark.followSelection}
              onPages={setPages}
            />
          </Suspense>
        </ErrorBoundary>
      </AfterCrash>
    );
  };

  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <ViewerToolbar file={file} host={toolbar} pages={pages}>
        {viewers.length > 1 &&
          viewers.map(({ id, title }) => (
            <Button
              key={id}
              kind="quiet"
              size="small"
              aria-pressed={id === viewer?.id}
              className="aria-pressed:bg-hover aria-pressed:text-ink"
              onClick={() => {
                select(id);
                mark.followSelection(undefined);
              }}
            >
              {t(title)}
            </Button>
          ))}
      </ViewerToolbar>
      {renderContent()}
      {mark.target && onAnnotate && watched?.state === 'ready' && (
        <MarkBar
          target={mark.target}
          comment={mark.comment}
          onWrite={mark.write}
          onAdd={annotate}
          onDismiss={mark.remove}
        />
      )}
    </div>
  );
}

function useWatchedFile({ subChatId, path }: ViewedFile) {
  const [watched, setWatched] = useState<WatchedFile | { state: 'failed'; error: unknown }>();
  useSubscription(
    useRpc().files.watch,
    { subChatId, path },
    { onData: setWatched, onError: (error) => setWatched({ state: 'failed', error }) },
  );
  return watched;
}

/** Returns the viewers that fit the file, and the one in use. */
function useViewerChoice(file: ViewedFile, focused: PreviewReference | undefined) {
  const [selection, setSelection] = useState<{ id: string; focused?: PreviewReference }>();
  const choice = resolveFileViewers({ name: file.path }, contributionRegistry.list('fileViewers'));
  let viewers: FileViewer[] = [];
  if (choice.type === 'choice') viewers = choice.candidates;
  if (choice.type === 'selected') viewers = [choice.candidate];
  // An annotation opens in the kind of viewer in which it was made.
  const isInSource =
    focused?.target.kind === 'text' && focused.target.referenceSpace === 'source-text';
  const selectedId = selection?.focused === focused ? selection?.id : undefined;
  const viewer =
    viewers.find(({ id }) => id === selectedId) ?? (isInSource ? viewers.at(-1) : viewers[0]);
  return { viewers, viewer, select: (id: string) => setSelection({ id, focused }) };
}
