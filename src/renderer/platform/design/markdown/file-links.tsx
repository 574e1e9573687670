import { createContext, use, type ReactNode } from 'react';
import type { ConversationFile } from '#shared/files/file-records.ts';

export interface FileLinks {
  /** Returns the short path to display, or undefined for a file outside the task's folders. */
  shortPath: (path: string) => string | undefined;
  show: (path: string) => void;
  /** Returns the local file that a picture's link names. */
  pictureOf?: (link: string) => ConversationFile;
}

/** Provides link handling for texts that mention local files. */
export const FileLinksContext = createContext<FileLinks | undefined>(undefined);

export function FileLink({ path, children }: { path: string; children?: ReactNode }) {
  const files = use(FileLinksContext);
  if (!files) return <span>{children}</span>;
  return (
    <button type="button" className="file-link" title={path} onClick={() => files.show(path)}>
      {children}
    </button>
  );
}

/** Renders inline code, as a link if it is a file's full path, which is how models name their results. */
export function InlineCode({ children }: { children?: ReactNode }) {
  const files = use(FileLinksContext);
  const name = typeof children === 'string' && files?.shortPath(children);
  if (!name) return <code>{children}</code>;
  return (
    <FileLink path={children}>
      <code>{name}</code>
    </FileLink>
  );
}

/** Returns the file path that a link points to, or undefined for other kinds of URL. */
export function filePathOf(href: string): string | undefined {
  // The slash before a drive letter, as in "file:///C:/plan.md", belongs to the address.
  const [, path] =
    /^(?:file:\/\/(?:\/(?=[a-z]:)|(?=\/)))?(?!#|[a-z][\w+.-]+:)([^#?]+)/i.exec(href) ?? [];
  try {
    return path && decodeURIComponent(path);
  } catch {
    return path;
  }
}
