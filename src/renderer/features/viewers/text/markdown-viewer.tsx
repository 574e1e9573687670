import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ViewerNotice } from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { FileText } from './file-text.tsx';
import { useTextMarks } from './use-text-marks.ts';

/** Rendering more than this would freeze the window. The source view shows the rest. */
const maxLength = 150_000;

export default function MarkdownViewer(props: FileViewerProps) {
  return <FileText file={props.file}>{({ text }) => <Article {...props} text={text} />}</FileText>;
}

function Article({ text, ...props }: FileViewerProps & { text: string }) {
  const root = useTextMarks(props);
  return (
    <>
      {text.length > maxLength && <ViewerNotice>{t('viewer.notice.cut')}</ViewerNotice>}
      <div ref={root} tabIndex={0} className="min-h-0 flex-1 overflow-y-auto -outline-offset-2">
        <article className="mx-auto max-w-3xl px-8 pt-6 pb-32">
          <Markdown text={text.slice(0, maxLength)} />
        </article>
      </div>
    </>
  );
}
