import type {
  SelectiveCounts,
  SelectiveItem,
  SelectivePreviewView,
} from '#shared/data-import/selective-requests.ts';

type CountedView = Pick<SelectivePreviewView, 'groups' | 'distribution'>;

/** Returns whether there is only one account, which then receives everything. */
export function canStartWithoutChoices({
  targets,
  defaultTargetRef,
}: SelectivePreviewView): boolean {
  return targets.length === 1 && defaultTargetRef === targets[0]!.targetRef;
}

export function isAssignmentIncomplete(view: SelectivePreviewView): boolean {
  if (view.defaultTargetRef !== null) return false;
  const assigned = view.distribution.reduce((sum, share) => sum + total(share), 0);
  return assigned < total(view.counts);
}

/** Identifies an item among those of all categories. */
export function itemKey({ category, id }: Pick<SelectiveItem, 'category' | 'id'>): string {
  return `${category}/${id}`;
}

/** Returns how many items of a mode nobody receives yet. */
export function remainingNamespaceCounts(
  { groups, distribution }: CountedView,
  sessionNamespace: string,
): SelectiveCounts {
  const isSame = (group: { sessionNamespace: string }) =>
    group.sessionNamespace === sessionNamespace;
  const counts = groups.find(isSame)?.counts ?? { chats: 0, tasks: 0, extensions: 0 };
  const placed = distribution.flatMap((share) => share.groups.filter(isSame));
  const left = (kind: keyof SelectiveCounts): number =>
    Math.max(
      0,
      placed.reduce((rest, share) => rest - share[kind], counts[kind]),
    );
  return { chats: left('chats'), tasks: left('tasks'), extensions: left('extensions') };
}

function total({ chats, tasks, extensions }: SelectiveCounts): number {
  return chats + tasks + extensions;
}
