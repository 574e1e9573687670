const EXCLUDED_DIRECTORIES = new Set(['__macosx', '.git', '.hg', '.svn']);
const EXCLUDED_FILES = new Set(['.ds_store', 'thumbs.db', 'desktop.ini']);
const EXCLUDED_EXTENSIONS = ['.swp'];

/** Returns whether an archive's entry is only something that a system, an editor or its author has left behind. */
export function shouldExcludeArchivePath(entryName: string): boolean {
  const segments = entryName.toLowerCase().split('/').filter(Boolean);
  const last = segments.at(-1) ?? '';
  return (
    segments.some((segment) => EXCLUDED_DIRECTORIES.has(segment)) ||
    EXCLUDED_FILES.has(last) ||
    last.startsWith('._') ||
    last.startsWith('.env.') ||
    EXCLUDED_EXTENSIONS.some((extension) => last.endsWith(extension))
  );
}
