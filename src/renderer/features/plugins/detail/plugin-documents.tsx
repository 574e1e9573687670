import { useQuery } from '@tanstack/react-query';
import { useMemo, useState, type ReactNode } from 'react';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';

/** Reads the documents of a plugin, which may not be installed. */
export interface PluginDocuments {
  /** Identifies the plugin in the query cache. */
  id: string;
  readFile: (path: string) => Promise<string>;
  /** Follows a link to anything but a text of the plugin. */
  openOther?: (documentPath: string, link: string) => void;
}

export interface ShownDocument {
  title: string;
  path: string;
}

const textFile = /\.(?:md|markdown|txt|json|ya?ml|csv|tsv|xml|html?|css|m?[jt]sx?|py|sh|toml)$/i;

/** Returns the path of a linked file in the package, or undefined if the link leads out of it. */
export function resolveDocumentPath(documentPath: string, link: string): string | undefined {
  if (/^(?:[\\/~]|[a-z][\w+.-]*:)/i.test(link)) return undefined;
  const segments = documentPath.split('/').slice(0, -1);
  for (const segment of link.replaceAll('\\', '/').split('/')) {
    if (segment === '..' && segments.length === 0) return undefined;
    if (segment === '..') segments.pop();
    else if (segment !== '.' && segment !== '') segments.push(segment);
  }
  return segments.join('/');
}

interface DocumentTextProps {
  documents: PluginDocuments;
  path: string;
  onOpen: (document: ShownDocument) => void;
  children: ReactNode;
}

/** Makes the links of a document lead to the other files of the plugin. */
export function DocumentLinks({ documents, path, onOpen, children }: DocumentTextProps) {
  const links = useMemo(
    () => ({
      shortPath: () => undefined,
      show: (link: string): void => {
        const target = resolveDocumentPath(path, link);
        if (target && textFile.test(target)) onOpen({ title: target, path: target });
        else documents.openOther?.(path, link);
      },
    }),
    [documents, path, onOpen],
  );
  return <FileLinksContext value={links}>{children}</FileLinksContext>;
}

interface DocumentDialogProps {
  documents: PluginDocuments;
  shown: ShownDocument;
  onClose: () => void;
}

/** Shows a text file of a plugin. */
export function DocumentDialog({ documents, shown, onClose }: DocumentDialogProps) {
  const [current, setCurrent] = useState(shown);
  const { title, path } = current;
  const text = useQuery({
    queryKey: ['plugin-document', documents.id, path],
    queryFn: () => documents.readFile(path),
    gcTime: 0,
  });
  const isMarkdown = /\.(?:md|markdown)$/i.test(path);
  return (
    <Dialog isOpen width="wide" onClose={onClose} title={title}>
      {/* The text is focusable so that it can be scrolled with the keyboard. */}
      <div tabIndex={0} className="outline-none">
        {text.isPending && <SkeletonLines label={t('design.loading')} count={6} />}
        {text.isError && <ErrorState error={text.error} onRetry={() => void text.refetch()} />}
        {text.data !== undefined &&
          (isMarkdown ? (
            <DocumentLinks documents={documents} path={path} onOpen={setCurrent}>
              <Markdown text={withoutFrontmatter(text.data)} />
            </DocumentLinks>
          ) : (
            <pre className="selectable font-mono text-small wrap-anywhere whitespace-pre-wrap">
              {text.data}
            </pre>
          ))}
      </div>
    </Dialog>
  );
}

/** The frontmatter of a skill or command is for the agent. */
function withoutFrontmatter(text: string): string {
  return text.replace(/^\uFEFF?---\r?\n.*?\n---\r?\n/s, '');
}
