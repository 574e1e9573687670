import { useRef, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import {
  ViewerLoading,
  ViewerNotice,
  ViewerProblem,
} from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { useFrameReports } from './document/use-frame-reports.ts';

/** Runs an HTML file on an origin of its own, without the bridge and without loading from the network. */
export default function HtmlViewer(props: FileViewerProps) {
  return <RunningPage key={props.file.version} {...props} />;
}

function RunningPage({ file, onMark }: FileViewerProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [preview, setPreview] = useState<{ address: string } | { error: unknown }>();
  const [hasBlocked, setHasBlocked] = useState(false);
  useSubscription(
    useRpc().files.previewHtml,
    { subChatId: file.subChatId, path: file.path },
    {
      onData(next: { address: string }) {
        setPreview(next);
        setHasBlocked(false);
      },
      onError: (error) => setPreview({ error }),
    },
  );
  useFrameReports(frame, (report) => {
    if (report.type === 'notice') setHasBlocked(true);
    // The page's own scripts can post too. The user sees a mark before it goes anywhere.
    if (report.type === 'mark') onMark(report.target);
  });
  if (!preview) return <ViewerLoading />;
  if ('error' in preview) return <ViewerProblem file={file} error={preview.error} />;
  return (
    <>
      {hasBlocked && <ViewerNotice>{t('viewer.notice.offline')}</ViewerNotice>}
      <iframe
        // Another address in the same frame would be a step to which the window could go back.
        key={preview.address}
        ref={frame}
        title={file.name}
        src={window.shell?.toPageAddress(preview.address)}
        sandbox="allow-scripts allow-same-origin"
        // Web pages expect a white background in both themes.
        className="min-h-0 flex-1 bg-[white] scheme-light"
      />
    </>
  );
}
