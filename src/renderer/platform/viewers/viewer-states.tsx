import { ExternalLink, FileQuestion, FileWarning, Info } from 'lucide-react';
import type { ReactNode } from 'react';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { Button } from '../design/button.tsx';
import { failureText, type FailureTexts } from '../design/failure-text.ts';
import { Spinner } from '../design/spinner.tsx';
import { EmptyState } from '../design/states.tsx';
import { t } from '../locale/t.ts';
import { useFileActions } from './use-file-actions.ts';
import type { ViewedFile } from '../workbench/viewer-types.ts';

const failures: FailureTexts = {
  FILE_NOT_FOUND: 'chat.fileGone',
  FILE_ACCESS_DENIED: 'chat.fileDenied',
  FILE_NOT_REGULAR: 'viewer.problem.notRegular',
  FILE_TOO_LARGE: 'viewer.problem.tooLarge',
};

export function ViewerLoading() {
  return (
    <div role="status" className="m-auto flex animate-late items-center gap-2 text-muted">
      <Spinner />
      {t('design.loading')}
    </div>
  );
}

/** Says in one line what a viewer leaves out. */
export function ViewerNotice({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className="flex min-h-8 shrink-0 items-center gap-2 border-b border-line bg-accent-soft px-3 py-1 text-small">
      <Info size={14} aria-hidden />
      <p role="status" className="flex-1">
        {children}
      </p>
      {action}
    </div>
  );
}

type ViewerProblemProps = { file: ViewedFile } & ({ reason: LabelKey } | { error: unknown });

/** Says why a file cannot be shown, and offers to open it in its own program. */
export function ViewerProblem(props: ViewerProblemProps) {
  const text = 'reason' in props ? t(props.reason) : failureText(props.error, failures);
  return (
    <div role="alert" className="flex flex-1">
      <EmptyState icon={FileWarning} title={t('viewer.problem')} text={text}>
        <OpenInDefaultApp file={props.file} />
      </EmptyState>
    </div>
  );
}

interface ViewerUnavailablePanelProps {
  item: ViewedFile;
  /** True if the viewers could not be loaded, false if none fits the file. */
  failed?: boolean;
  retry?: () => void;
  /** Runs before the file is handed to another program. False cancels that. */
  prepareOpen?: () => Promise<boolean>;
}

export function ViewerUnavailablePanel(props: ViewerUnavailablePanelProps) {
  const { item, failed, retry, prepareOpen } = props;
  return (
    <EmptyState
      icon={failed ? FileWarning : FileQuestion}
      title={t(failed ? 'artifactPreview.viewerLoadFailed' : 'artifactPreview.previewNotSupported')}
      text={t(
        failed
          ? 'artifactPreview.viewerLoadFailedDescription'
          : 'artifactPreview.fileFormatNotSupported',
      )}
    >
      <div className="flex gap-2">
        {failed && <Button onClick={retry}>{t('artifactPreview.retryViewer')}</Button>}
        <OpenInDefaultApp file={item} prepare={prepareOpen} />
      </div>
    </EmptyState>
  );
}

function OpenInDefaultApp(props: { file: ViewedFile; prepare?: () => Promise<boolean> }) {
  const { file, prepare } = props;
  const files = useFileActions(file.subChatId);
  const open = async (): Promise<void> => {
    if (!prepare || (await prepare())) files.open(file.path);
  };
  return (
    <Button icon={ExternalLink} onClick={() => void open()}>
      {t('viewer.openInDefaultApp')}
    </Button>
  );
}
