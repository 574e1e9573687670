import {
  readSourceCatalogState,
  type SourceCatalogState,
  type SourceDirectory,
  type SourceKind,
} from './source-catalogue.ts';

interface Sources {
  root: string | undefined;
  directories: readonly SourceDirectory[];
}

/** Holds what is known of the sources' content, and reads it again one request after the other. */
export class CatalogRefreshes {
  readonly #onChanged: (kind: SourceKind) => void;
  #running: Promise<boolean> = Promise.resolve(false);
  catalog: SourceCatalogState | undefined;

  constructor(onChanged: (kind: SourceKind) => void) {
    this.#onChanged = onChanged;
  }

  get running(): Promise<boolean> {
    return this.#running;
  }

  /** Returns false if the result was dropped because it is no longer wanted. */
  queue(getSources: () => Sources, isWanted: () => boolean): Promise<boolean> {
    this.#running = this.#running
      .catch(() => false)
      .then(() => this.#refresh(getSources(), isWanted));
    return this.#running;
  }

  async #refresh({ root, directories }: Sources, isWanted: () => boolean): Promise<boolean> {
    if (!root || !isWanted()) return false;
    const known = this.catalog;
    const next = await readSourceCatalogState(root, directories, known?.skillStamps ?? new Map());
    if (!isWanted()) return false;
    this.catalog = next;
    for (const kind of ['skill', 'plugin'] as const) {
      const isChanged = known?.fingerprintsByKind[kind] !== next.fingerprintsByKind[kind];
      if (known && isChanged) this.#onChanged(kind);
    }
    return true;
  }
}
