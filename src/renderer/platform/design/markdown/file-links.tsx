import { createContext, use, type ReactNode } from 'react';

interface FileLinks {
  /** How the reader knows the file; undefined for one that lies elsewhere. */
  shortPath: (path: string) => string | undefined;
  show: (path: string) => void;
}

/** Around texts that speak of files of this computer. */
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

/** Models write the whole path of what they have made, as code. */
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

/** The file that a link names; undefined for an address of another kind. */
export function filePathOf(href: string): string | undefined {
  const [, path] = /^(?:file:\/\/(?=\/))?(?!#|[a-z][\w+.-]+:)([^#?]+)/i.exec(href) ?? [];
  try {
    return path && decodeURIComponent(path);
  } catch {
    return path;
  }
}
