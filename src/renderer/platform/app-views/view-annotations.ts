import type { Dispose } from '#shared/async/disposable.ts';
import {
  type AppAnnotation,
  type ManagedAppAnnotation,
  validateAnnotation,
} from '#shared/embedded-apps/annotation-records.ts';
import {
  type AnnotationStore,
  type ConfirmedVersion,
  createAnnotationStore,
} from '../annotations/annotation-store.ts';
import {
  maxQuoteLength,
  type PreviewAnnotationRecord,
  recordOf,
} from '../annotations/reference.ts';
import { type ViewDrafts, viewSourceOf } from '../composer/view-references.ts';
import { AppViewError, viewError } from './errors.ts';
import type { ViewReferences } from './input-material.ts';
import type { ViewBinding, ViewContext } from './view-binding.ts';

interface Deps {
  readonly drafts: ViewDrafts;
  readonly references: Pick<ViewReferences, 'draftLease' | 'assertDraftLease' | 'showSource'>;
}

interface Items {
  readonly items: readonly ManagedAppAnnotation[];
}

interface Target {
  readonly annotationId: string;
  readonly expectedVersion: number;
}

/** The annotations of the next message that come from a view. The user edits them in the composer. */
export class ViewAnnotations {
  readonly #deps: Deps;
  readonly #store: AnnotationStore;

  constructor(deps: Deps) {
    this.#deps = deps;
    const { drafts } = deps;
    this.#store = createAnnotationStore({
      read: (name) => drafts.read(name).annotations ?? [],
      save: (name, annotations) => drafts.change(name, (draft) => ({ ...draft, annotations })),
    });
  }

  snapshot(context: ViewContext): Items {
    const { sessionKey } = this.#deps.references.draftLease(context);
    return { items: this.#list(sessionKey, context.binding) };
  }

  update(change: Target & { comment: string }, context: ViewContext): Promise<Items> {
    const { comment } = change;
    return this.#change(change, context, (name, expected, assertCurrent) =>
      this.#store.saveAnnotationComment(name, expected, comment, assertCurrent),
    );
  }

  remove(target: Target, context: ViewContext): Promise<Items> {
    return this.#change(target, context, (name, expected, assertCurrent) =>
      this.#store.write(name, [{ type: 'remove', expected }], assertCurrent),
    );
  }

  async #change(
    { annotationId: id, expectedVersion: version }: Target,
    context: ViewContext,
    apply: (name: string, expected: ConfirmedVersion, assertCurrent: () => void) => Promise<void>,
  ): Promise<Items> {
    const { references } = this.#deps;
    const lease = references.draftLease(context);
    const own = this.#list(lease.sessionKey, context.binding);
    if (!own.some(({ annotationId }) => annotationId === id)) {
      throw new AppViewError('NOT_FOUND', 'The annotation does not come from this view');
    }
    const assertCurrent = (): void => references.assertDraftLease(context, lease);
    await apply(lease.sessionKey, { id, version }, assertCurrent);
    return this.snapshot(context);
  }

  /** Calls back with each change. `activate` gets the annotation that the user wants to see in the view. */
  bindSource(
    context: ViewContext,
    changed: (change: Items & { revision: number }) => void,
    activate: (annotation: ManagedAppAnnotation) => void,
  ): Dispose {
    const { drafts, references } = this.#deps;
    const lease = references.draftLease(context);
    const list = (): ManagedAppAnnotation[] => this.#list(lease.sessionKey, context.binding);
    let latest = JSON.stringify(list());
    let revision = 0;
    const unsubscribe = drafts.subscribe(lease.sessionKey, () => {
      const items = list();
      const next = JSON.stringify(items);
      if (next === latest) return;
      latest = next;
      revision += 1;
      changed({ revision, items });
    });
    const unbind = drafts.bindSource(viewSourceOf(context.binding), (id) => {
      references.assertDraftLease(context, lease);
      references.showSource?.(id);
      const shown = list().find(({ annotationId }) => annotationId === id);
      if (shown) activate(shown);
    });
    return () => {
      unsubscribe();
      unbind();
    };
  }

  #list(name: string, binding: ViewBinding): ManagedAppAnnotation[] {
    const prefix = `${viewSourceOf(binding)}/`;
    return this.#store.read(name).flatMap((record, index) => {
      const { source } = record.annotation;
      const isOwn = source.id.startsWith(prefix);
      return isOwn ? [toManaged(record, source.id.slice(prefix.length), index + 1)] : [];
    });
  }
}

function toManaged(
  { annotationId, version, annotation }: PreviewAnnotationRecord,
  sourceId: string,
  number: number,
): ManagedAppAnnotation {
  const { source, target, comment } = annotation;
  return {
    type: 'annotation',
    key: annotationId,
    quote: 'quote' in target ? target.quote : '',
    comment,
    source: { id: sourceId, ...(source.name && { name: source.name }), value: null },
    annotationId,
    version,
    number,
  };
}

/** Returns the annotation in the form that the composer keeps. It has no place for pictures. */
export function toAnnotationRecord(
  value: Readonly<Record<string, unknown>>,
  binding: ViewBinding,
): PreviewAnnotationRecord {
  const isPlain = validateAnnotation(value, false) && value.quote !== '' && !value.images;
  if (!isPlain) throw viewError('CONTENT_UNSUPPORTED', 'The composer does not take this content');
  const { quote, comment = '', source } = value as AppAnnotation;
  const { id, name } = source;
  return recordOf({
    id: crypto.randomUUID(),
    source: { id: `${viewSourceOf(binding)}/${id}`, ...(name && { name }) },
    target: {
      kind: 'text',
      referenceSpace: 'rendered-text',
      quote: quote.slice(0, maxQuoteLength),
    },
    comment,
  });
}
