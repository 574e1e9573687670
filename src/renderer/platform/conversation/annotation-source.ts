import type { PreviewReference } from '../annotations/reference.ts';

const cloudFilePrefix = 'duxo_file:';

export interface SourceItem {
  id: string;
  /** Set for a file on this computer. */
  path?: string;
  canPreview: boolean;
}

interface Deps<Item> {
  isMounted: () => boolean;
  getOpenItem: () => Item | undefined;
  findLocalReference: (path: string) => Promise<Item | undefined>;
  readCloudFileDetail?: (resource: {
    resourceType: 'duxo_file';
    resourceId: string;
  }) => Promise<Item | undefined>;
  dropCachedState?: (item: Item) => void;
  /** Opens the item and focuses the annotation in it. */
  open: (item: Item, focused: PreviewReference) => void;
  onFailure: (error: unknown) => void;
}

/** Opens the file that an annotation points into. Of overlapping calls, only the latest acts. */
export class AnnotationSourceResolver<Item extends SourceItem> {
  readonly #deps: Deps<Item>;
  #sequence = 0;

  constructor(deps: Deps<Item>) {
    this.#deps = deps;
  }

  /** `schedule` can delay the opening, for example until an open editor has closed. */
  async resolveAnnotationSource(
    request: PreviewReference,
    schedule: (open: () => void) => void = (open) => open(),
  ): Promise<void> {
    const deps = this.#deps;
    const sequence = ++this.#sequence;
    const isLatest = (): boolean => sequence === this.#sequence && deps.isMounted();
    try {
      const item = await this.#find(request);
      if (!isLatest()) return;
      if (!item?.canPreview) throw new Error('Annotation source unavailable');
      schedule(() => {
        if (!isLatest()) return;
        const previous = deps.getOpenItem();
        if (previous && sourceIdOf(previous) !== sourceIdOf(item)) deps.dropCachedState?.(previous);
        deps.open(item, request);
      });
    } catch (error) {
      if (isLatest()) deps.onFailure(error);
    }
  }

  async #find({ source: { id, path } }: PreviewReference): Promise<Item | undefined> {
    const open = this.#deps.getOpenItem();
    if (open && sourceIdOf(open) === id) return open;
    if (path !== undefined && id === `local:${path}`) return this.#deps.findLocalReference(path);
    if (!id.startsWith(cloudFilePrefix)) return undefined;
    const resourceId = id.slice(cloudFilePrefix.length);
    return this.#deps.readCloudFileDetail?.({ resourceType: 'duxo_file', resourceId });
  }
}

function sourceIdOf({ id, path }: SourceItem): string {
  return path === undefined ? id : `local:${path}`;
}
