import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { AppSettingsFileFilter } from '#shared/apps/manifest.ts';

interface PathRequest {
  readonly type: 'file' | 'directory';
  readonly title: string;
  readonly defaultPath?: string;
  readonly filters?: readonly AppSettingsFileFilter[];
}

/** Lets the user choose a path in the dialog of the operating system. */
export class NativePathPicker {
  readonly #files: Pick<RpcApi['files'], 'selectFilesAndFolders'> | undefined;

  constructor(files: Pick<RpcApi['files'], 'selectFilesAndFolders'> | undefined) {
    this.#files = files;
  }

  isAvailable(): boolean {
    return this.#files !== undefined;
  }

  /** Returns null if the user has cancelled. */
  async pick({ type, title, defaultPath, filters }: PathRequest): Promise<string | null> {
    if (!this.#files) throw new Error('Native path selection is unavailable');
    const isFile = type === 'file';
    const { canceled, paths } = await this.#files.selectFilesAndFolders.mutate({
      type: isFile ? 'files' : 'folders',
      title,
      ...(defaultPath && { defaultPath }),
      multiSelect: false,
      ...(isFile &&
        filters && {
          filters: filters.map(({ name, extensions }) => ({ name, extensions: [...extensions] })),
        }),
    });
    const [chosen] = paths;
    if (canceled || !chosen) return null;
    if (chosen.type === (isFile ? 'file' : 'folder')) return chosen.path;
    throw new Error('Selected path has an unexpected type');
  }
}
