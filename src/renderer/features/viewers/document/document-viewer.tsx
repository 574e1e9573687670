import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useToolbarZoom } from '#renderer/platform/viewers/toolbar/use-toolbar-zoom.ts';
import {
  ViewerLoading,
  ViewerNotice,
  ViewerProblem,
} from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { documentFrameAddress } from '#shared/files/viewed-files.ts';
import type { DocumentFormat, FrameCommand, FrameNotice, FrameProblem } from './frame-messages.ts';
import { useFrameReports } from './use-frame-reports.ts';

const renderTimeoutMs = 45_000;

type Failure = { version: string } & ({ problem: FrameProblem } | { error: unknown });

/** Shows an office file or a PDF. After a failure, the next version of the file gets a fresh frame. */
export default function DocumentViewer(props: FileViewerProps) {
  const { file } = props;
  const [failure, setFailure] = useState<Failure>();
  if (failure?.version !== file.version) return <DocumentFrame {...props} onFailure={setFailure} />;
  if ('error' in failure) return <ViewerProblem file={file} error={failure.error} />;
  return <ViewerProblem file={file} reason={`viewer.problem.${failure.problem}`} />;
}

function DocumentFrame(props: FileViewerProps & { onFailure: (failure: Failure) => void }) {
  const { file, toolbar, focused, onMark, onPages, onFailure } = props;
  const { path, version } = file;
  const frame = useRef<HTMLIFrameElement>(null);
  const address = window.shell?.toPageAddress(documentFrameAddress) ?? documentFrameAddress;
  const [isReady, setIsReady] = useState(false);
  const [shownVersion, setShownVersion] = useState<string>();
  const [notices, setNotices] = useState<FrameNotice[]>([]);
  const [zoom, setZoom] = useState<{ value: number; fitting: boolean }>();
  const isShown = shownVersion !== undefined;

  const post = (command: FrameCommand): void =>
    frame.current?.contentWindow?.postMessage(command, new URL(address).origin);
  const postInEffect = useEffectEvent(post);
  useToolbarZoom(toolbar, isShown ? zoom : undefined, (next) => post({ type: 'zoom', zoom: next }));

  useFrameReports(frame, (report) => {
    switch (report.type) {
      case 'ready':
        return setIsReady(true);
      case 'shown':
        return setShownVersion(version);
      case 'failed':
        return onFailure({ version, problem: report.problem });
      case 'notice':
        return setNotices((known) => [...new Set([...known, report.notice])]);
      case 'pages':
        return onPages({ ...report, goTo: (page) => post({ type: 'go-to', page }) });
      case 'zoom':
        return setZoom(report);
      case 'mark':
        return onMark(report.target);
      case 'link':
        return void openLink(report.url);
    }
  });

  useContent(isReady, file, {
    onFailure,
    onRead(bytes) {
      setNotices([]);
      post({ type: 'open', format: formatOf(path), bytes });
    },
  });

  // A file can keep the frame busy for ever. Removing the frame ends that.
  useEffect(() => {
    if (shownVersion === version) return undefined;
    const timer = setTimeout(() => onFailure({ version, problem: 'tooComplex' }), renderTimeoutMs);
    return () => clearTimeout(timer);
  }, [shownVersion, version, onFailure]);

  useEffect(() => {
    if (isShown && focused) postInEffect({ type: 'reveal', target: focused.target });
  }, [isShown, focused]);

  useEffect(() => () => onPages(undefined), [onPages]);

  return (
    <>
      {notices.map((notice) => (
        <ViewerNotice key={notice}>{t(`viewer.notice.${notice}`)}</ViewerNotice>
      ))}
      <div className="relative flex min-h-0 flex-1 bg-sunken">
        {!isShown && <ViewerLoading />}
        <iframe
          ref={frame}
          title={file.name}
          src={address}
          // The frame's own origin lets it start workers. It is not the origin of this page.
          sandbox="allow-scripts allow-same-origin"
          allow="clipboard-write"
          aria-busy={shownVersion !== version}
          // The browser paints a frame opaque when its document has another colour scheme than the element.
          className="absolute inset-0 size-full scheme-light"
        />
      </div>
    </>
  );
}

interface ContentHandlers {
  onRead: (bytes: Uint8Array<ArrayBuffer>) => void;
  onFailure: (failure: Failure) => void;
}

/** Reads the file once the frame is ready, and again for each version. */
function useContent(
  isReady: boolean,
  { subChatId, path, version }: FileViewerProps['file'],
  { onRead, onFailure }: ContentHandlers,
): void {
  const rpc = useRpc();
  const take = useEffectEvent(onRead);
  useEffect(() => {
    if (!isReady) return undefined;
    const controller = new AbortController();
    const { signal } = controller;
    rpc.files.readDocument.query({ subChatId, path }, { signal }).then(
      (bytes) => {
        if (!signal.aborted) take(bytes);
      },
      (error: unknown) => signal.aborted || onFailure({ version, error }),
    );
    return () => controller.abort();
  }, [isReady, rpc, subChatId, path, version, onFailure]);
}

function formatOf(path: string): DocumentFormat {
  if (/\.pdf$/i.test(path)) return 'pdf';
  if (/\.xl\w+$/i.test(path)) return 'xlsx';
  return /\.pp\w+$/i.test(path) ? 'pptx' : 'docx';
}

/** A document does not show where its links lead, so the user sees the address first. */
async function openLink(url: string): Promise<void> {
  const question = { title: t('viewer.openLink'), text: url, action: t('markdown.openAddress') };
  if (await confirm(question)) await openExternal(url);
}
