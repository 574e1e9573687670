import type { Shell } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type * as LocalFileScheme from './local-file-scheme.ts';

/**
 * Lets pages load media files through `local-file:` addresses. Must be called before the shell starts; the
 * code that checks and serves files loads with the first use, so that the window does not wait for it.
 */
export function registerLocalFileScheme({
  schemes,
  windows,
}: Pick<Shell, 'schemes' | 'windows'>): Dispose {
  const load = (): Promise<typeof LocalFileScheme> => import('./local-file-scheme.ts');
  const disposals = [
    windows.onFilePicked(async (file) => (await load()).allowPickedFile(file)),
    schemes.register('local-file', async (request) => (await load()).serveLocalFile(request)),
  ];
  return () => disposeAll(disposals);
}
