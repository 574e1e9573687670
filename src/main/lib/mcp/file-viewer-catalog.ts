import type { Dispose } from '#shared/async/disposable.ts';
import type { FileViewerCatalog } from '#shared/files/file-viewers.ts';

const sources = new Set<() => FileViewerCatalog>();

/** Adds the file viewers that installed applications declare. */
export function addFileViewerSource(read: () => FileViewerCatalog): Dispose {
  sources.add(read);
  return () => void sources.delete(read);
}

/** Returns the viewers of all sources. The catalog is pending while any source is. */
export function getFileViewerCatalog(): FileViewerCatalog {
  const catalogs = Array.from(sources, (read) => read());
  const unready = (['pending', 'unavailable'] as const).find((status) =>
    catalogs.some((catalog) => catalog.status === status),
  );
  return {
    status: unready ?? 'ready',
    candidates: catalogs.flatMap(({ candidates }) => candidates),
  };
}
