import path from 'node:path';
import { toFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import { getHtmlPreviews } from '#main/lib/files/viewing/html-previews.ts';
import {
  inspectContainedDirectory,
  inspectContainedFile,
} from '#main/lib/system/contained-files.ts';
import { DashboardError } from './storage/errors.ts';
import type { DashboardRepository } from './storage/types.ts';

interface Deps {
  repository: Pick<DashboardRepository, 'previewArtifact' | 'root' | 'assertActive'>;
  isEnabled: () => boolean;
  /** Changes with the app mode and everything else that the profile decides. */
  getRuntimeGeneration: () => number;
}

/**
 * Serves dashboards that bring a page of their own, each on a random origin without the bridge and the network. All
 * others are drawn by the window.
 */
export class DashboardPreviewServer {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Yields the page's address, and a new one whenever a file that it has loaded changes. */
  async *follow(id: string, signal?: AbortSignal): AsyncGenerator<{ address: string }, void> {
    const { repository, getRuntimeGeneration, isEnabled } = this.#deps;
    const generation = getRuntimeGeneration();
    const folder = await inspectContainedDirectory(repository.root, id);
    const authorize = async (file: string): Promise<string> => {
      repository.assertActive();
      if (!isEnabled() || getRuntimeGeneration() !== generation)
        throw new DashboardError('disabled');
      const member = path.relative(folder, file).split(path.sep).join('/');
      return (await inspectContainedFile(folder, member)).absolute;
    };
    while (!signal?.aborted) {
      const { entryPath } = await repository.previewArtifact(id);
      if (entryPath === null) throw new DashboardError('notFound');
      const page = await getHtmlPreviews().openOwn(path.join(folder, entryPath), authorize);
      try {
        yield { address: toFrameAddress(page.address) };
        await page.whenOutdated(signal);
      } finally {
        page.close();
      }
    }
  }
}
