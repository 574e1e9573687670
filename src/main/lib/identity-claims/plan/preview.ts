import { randomUUID } from 'node:crypto';
import {
  type SelectiveCategory,
  type SelectiveFilters,
  type SelectiveGroup,
  type SelectivePage,
  type SelectivePreviewView,
  type SelectiveShare,
  type SelectiveTarget,
  selectivePageSize,
} from '#shared/data-import/selective-requests.ts';
import type { LocalizedText } from '#shared/profile/product.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import {
  countEntries,
  isListed,
  listEntries,
  type PreviewEntry,
  type PreviewSource,
} from './preview-entries.ts';
import { linkedTasks, resolveSelectiveTaskSourceChats } from './source-graph.ts';
import type { SelectiveTargets } from './targets.ts';

interface PreviewDeps {
  id?: string;
  source: PreviewSource;
  targets: SelectiveTargets;
  /** What the page shows of the targets. */
  targetViews: readonly SelectiveTarget[];
  /** Returns the name of an application mode, by its session namespace. */
  modeName: (sessionNamespace: string) => LocalizedText | undefined;
}

/** The user's draft of who receives what. Everything without an assignment goes to the default target. */
export class SelectivePreview {
  readonly id: string;
  readonly #deps: PreviewDeps;
  readonly #entries: readonly PreviewEntry[];
  readonly #assigned = new Map<string, string>();
  readonly #sourceChats: ReadonlyMap<string, readonly string[]>;
  #defaultTargetRef: string | null;

  constructor(deps: PreviewDeps) {
    this.id = deps.id ?? randomUUID();
    this.#deps = deps;
    this.#entries = listEntries(deps.source);
    this.#sourceChats = resolveSelectiveTaskSourceChats(deps.source.graph);
    const [only, ...others] = deps.targetViews;
    this.#defaultTargetRef = only && others.length === 0 ? only.targetRef : null;
  }

  get source(): PreviewSource {
    return this.#deps.source;
  }

  get targets(): SelectiveTargets {
    return this.#deps.targets;
  }

  get defaultTargetRef(): string | null {
    return this.#defaultTargetRef;
  }

  /** Whether it is known of everything who receives it. */
  get isComplete(): boolean {
    return (
      this.#defaultTargetRef !== null ||
      this.#entries.every((entry) => this.targetOf(entry.category, entry.id) !== null)
    );
  }

  /** The items that are assigned one by one. */
  get entries(): readonly PreviewEntry[] {
    return this.#entries;
  }

  setDefault(targetRef: string): void {
    this.#assertTarget(targetRef);
    this.#defaultTargetRef = targetRef;
  }

  /** Assigns the items. A scheduled task takes those with it whose runs share a chat with its runs. */
  assign(
    items: readonly { category: SelectiveCategory; id: string }[],
    targetRef: string | null,
  ): void {
    if (targetRef !== null) this.#assertTarget(targetRef);
    const known = new Set(this.#entries.map(({ category, id }) => keyOf(category, id)));
    for (const { category, id } of items) {
      const ids = category === 'tasks' ? linkedTasks(this.source.graph, id) : [id];
      for (const key of ids.map((each) => keyOf(category, each))) {
        if (targetRef === null) this.#assigned.delete(key);
        else if (known.has(key)) this.#assigned.set(key, targetRef);
      }
    }
  }

  /** Takes over the choices of an earlier draft, as far as their targets and items still exist. */
  restore(draft: SelectivePreview): void {
    const { targets } = this.targets;
    const known = new Set(this.#entries.map(({ category, id }) => keyOf(category, id)));
    for (const [key, targetRef] of draft.#assigned) {
      if (targets.has(targetRef) && known.has(key)) this.#assigned.set(key, targetRef);
    }
    const earlier = draft.#defaultTargetRef;
    if (earlier !== null && targets.has(earlier)) this.#defaultTargetRef = earlier;
  }

  /** Returns the target that receives an item, or null as long as that is open. */
  targetOf(category: SelectiveCategory, id: string): string | null {
    const assigned = this.#assigned.get(keyOf(category, id));
    if (assigned !== undefined) return assigned;
    if (category === 'tasks') {
      // A task stays with the chats in which it was created, if those stay together.
      const chats = this.#sourceChats.get(id) ?? [];
      const owners = new Set(chats.map((chatId) => this.targetOf('chats', chatId)));
      const [owner, ...others] = owners;
      if (owner !== undefined && others.length === 0) return owner;
    }
    return this.#defaultTargetRef;
  }

  view(): SelectivePreviewView {
    const { targetViews, source, modeName } = this.#deps;
    const live = this.#entries.filter(({ deleted }) => !deleted);
    const namespaces = new Set(live.map(({ sessionNamespace }) => sessionNamespace));
    const groups = [...namespaces].map((sessionNamespace): SelectiveGroup => ({
      sessionNamespace,
      label: modeName(sessionNamespace) ?? { default: sessionNamespace },
      counts: countEntries(live.filter((entry) => entry.sessionNamespace === sessionNamespace)),
    }));
    const { projectNames } = source.inventory;
    const used = new Set(live.map(({ projectId }) => projectId));
    return {
      previewId: this.id,
      targets: [...targetViews],
      defaultTargetRef: this.#defaultTargetRef,
      counts: countEntries(live),
      groups: groups.length > 1 ? groups : [],
      extensionLabel: source.extensions?.items.length ? source.extensions.label : null,
      distribution: targetViews.map(({ targetRef }) => this.#shareOf(targetRef, live)),
      projects: [...projectNames].flatMap(([id, name]) => (used.has(id) ? { id, name } : [])),
    };
  }

  page(
    category: SelectiveCategory | 'all',
    offset: number,
    filters: SelectiveFilters,
    targetRef: string | null,
  ): SelectivePage {
    const view = this.view();
    const matching = this.#entries.filter(
      (entry) =>
        (category === 'all' || entry.category === category) &&
        isListed(entry, filters) &&
        (targetRef === null || this.targetOf(entry.category, entry.id) === targetRef),
    );
    const items = matching.slice(offset, offset + selectivePageSize).map((entry) => {
      const { sessionNamespace, ...item } = entry;
      const group = view.groups.length > 0 && { group: sessionNamespace };
      return { ...item, targetRef: this.targetOf(entry.category, entry.id), ...group };
    });
    return { items, offset, total: matching.length, view };
  }

  #shareOf(targetRef: string, live: readonly PreviewEntry[]): SelectiveShare {
    const own = live.filter((entry) => this.targetOf(entry.category, entry.id) === targetRef);
    const namespaces = [...new Set(own.map(({ sessionNamespace }) => sessionNamespace))];
    const groups = namespaces.map((sessionNamespace) => ({
      sessionNamespace,
      ...countEntries(own.filter((entry) => entry.sessionNamespace === sessionNamespace)),
    }));
    return { targetRef, ...countEntries(own), groups };
  }

  #assertTarget(targetRef: string): void {
    if (!this.targets.targets.has(targetRef))
      throw new IdentityClaimError('SELECTIVE_TARGETS_CHANGED');
  }
}

function keyOf(category: SelectiveCategory, id: string): string {
  return `${category}/${id}`;
}
