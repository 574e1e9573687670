import { atom, type createStore } from 'jotai';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PreviewReference } from '../annotations/reference.ts';
import { type Attachment, type Draft, draftAtom } from './draft.ts';

type Store = ReturnType<typeof createStore>;

/** Shows the place in a view from which a reference comes. */
type ShowReference = (id: string) => void;

/** The views that can show where their references come from, by the key of their material. */
const sourcesAtom = atom<ReadonlyMap<string, ShowReference>>(new Map());

/** Returns how to open an attachment that a view keeps up to date. Others open by themselves. */
export const referenceOpenerAtom = atom((get) => {
  const sources = get(sourcesAtom);
  return ({ standardAttachment }: Attachment): (() => void) | undefined => {
    const show = standardAttachment && sources.get(standardAttachment.sourceKey);
    return show && (() => show(standardAttachment.reference.id));
  };
});

/** Names a view as the source of annotations. */
export function viewSourceOf({ appId, viewId }: { appId: string; viewId: string }): string {
  return `view:${appId}/${viewId}`;
}

/** Returns how to show the place of an annotation, if it comes from a view that is open. */
export const annotationOpenerAtom = atom((get) => {
  const sources = get(sourcesAtom);
  return ({ id, source }: PreviewReference): (() => void) | undefined => {
    const [, view = ''] = /^(view:[^/]+\/[^/]+)\//.exec(source.id) ?? [];
    const show = sources.get(view);
    return show && (() => show(id));
  };
});

/** Gives views access to the drafts of one identity. */
export class ViewDrafts {
  readonly #store: Store;
  readonly #owner: string;

  constructor(store: Store, owner: string) {
    this.#store = store;
    this.#owner = owner;
  }

  read(name: string): Draft {
    return this.#store.get(draftAtom(this.#owner, name));
  }

  change(name: string, change: (before: Draft) => Draft): void {
    this.#store.set(draftAtom(this.#owner, name), (before) => ({
      ...change(before),
      userMessageId: undefined,
    }));
  }

  subscribe(name: string, listener: () => void): Dispose {
    return this.#store.sub(draftAtom(this.#owner, name), listener);
  }

  bindSource(sourceKey: string, show: ShowReference): Dispose {
    this.#store.set(sourcesAtom, (sources) => new Map(sources).set(sourceKey, show));
    return () =>
      this.#store.set(sourcesAtom, (sources) => {
        if (sources.get(sourceKey) !== show) return sources;
        return new Map([...sources].filter(([key]) => key !== sourceKey));
      });
  }
}
