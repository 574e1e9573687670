import { useAtomValue, useStore } from 'jotai';
import { useEffect, useEffectEvent, useMemo } from 'react';
import * as z from 'zod/mini';
import { fileNameOf } from '#shared/files/file-name.ts';
import { usePageSession } from '../../identity/page-context.ts';
import { ownStoredAtom, writeStored } from '../../storage/page-storage.ts';
import { showErrorToast } from '../../design/toast.tsx';
import { contributionRegistry } from '../contributions.ts';
import { type PanelChat, panelTabSchema, type PanelTab, type PanelTabType } from './panel-types.ts';
import { openingOf, toViewTab, viewTabKind } from './view-tabs.ts';

const layoutSchema = z.object({
  isOpen: z.boolean(),
  tabs: z.array(panelTabSchema),
  activeKey: z.optional(z.string()),
  /** The panel's share of the main area's width. */
  share: z.number().check(z.minimum(0), z.maximum(1)),
  isMaximized: z.boolean(),
});

export type PanelLayout = z.infer<typeof layoutSchema>;

export const defaultPanelShare = 0.56;

const closedLayout: PanelLayout = {
  isOpen: false,
  tabs: [],
  share: defaultPanelShare,
  isMaximized: false,
};

/** Holds one layout for each identity and task. */
const workbenchLayoutStore = ownStoredAtom('panel', layoutSchema, closedLayout);

export function keyOfTab({ kind, id }: PanelTab): string {
  return `${kind}:${id}`;
}

/** Removes the layout of a permanently deleted task. */
export function forgetPanel(owner: string, chatId: string): void {
  writeStored(`panel:${owner}:${chatId}`, undefined);
}

function withTab(layout: PanelLayout, tab: PanelTab): PanelLayout {
  const activeKey = keyOfTab(tab);
  const index = layout.tabs.findIndex((other) => keyOfTab(other) === activeKey);
  const tabs = index < 0 ? [...layout.tabs, tab] : layout.tabs.with(index, tab);
  return { ...layout, tabs, activeKey, isOpen: true };
}

function withoutTab(layout: PanelLayout, tab: PanelTab): PanelLayout {
  const key = keyOfTab(tab);
  const index = layout.tabs.findIndex((other) => keyOfTab(other) === key);
  if (index < 0) return layout;
  const tabs = layout.tabs.toSpliced(index, 1);
  const neighbour = tabs[index] ?? tabs.at(-1);
  if (!neighbour) return { ...closedLayout, share: layout.share };
  const activeKey = layout.activeKey === key ? keyOfTab(neighbour) : layout.activeKey;
  return { ...layout, tabs, activeKey };
}

/** Adds or replaces a tab, and leaves what the panel shows as it is. */
function withQuietTab(layout: PanelLayout, tab: PanelTab): PanelLayout {
  const { isOpen, activeKey } = layout;
  return { ...withTab(layout, tab), isOpen, activeKey: activeKey ?? keyOfTab(tab) };
}

/** Decides which types of tab a panel can have. */
type PanelPlace = Pick<PanelChat, 'isBackground' | 'isSpace'>;

/** Returns the types of tab that a task's panel can have. */
export function listTabTypes({
  isBackground = false,
  isSpace = false,
}: PanelPlace): PanelTabType[] {
  return contributionRegistry.list('panelTabs').filter(({ tasks }) => {
    if (isSpace || tasks === 'space') return isSpace && tasks === 'space';
    return tasks === 'all' || (tasks === 'background') === isBackground;
  });
}

function toggled(layout: PanelLayout, types: readonly PanelTabType[]): PanelLayout {
  if (layout.tabs.length > 0) return { ...layout, isOpen: !layout.isOpen, isMaximized: false };
  const first = types.find(({ isListed }) => isListed);
  return first ? withTab(layout, { kind: first.kind, id: '' }) : layout;
}

/** Makes room for the conversation, by closing a panel that does not fit beside it. */
function uncovered(layout: PanelLayout, fitsBeside: boolean): PanelLayout {
  const isCovering = layout.isOpen && (layout.isMaximized || !fitsBeside);
  return isCovering ? { ...layout, isOpen: fitsBeside, isMaximized: false } : layout;
}

function useLayoutAtom(chatId: string) {
  return workbenchLayoutStore(`${usePageSession().scope.identityKey}:${chatId}`);
}

export function usePanelLayout(chatId: string): PanelLayout {
  return useAtomValue(useLayoutAtom(chatId));
}

/** Returns a function that opens the applications' views of a task beside a copy of it, too. */
export function useCopyViews(): (chatId: string, copyId: string) => void {
  const { identityKey } = usePageSession().scope;
  const store = useStore();
  return (chatId, copyId) => {
    const layout = store.get(workbenchLayoutStore(`${identityKey}:${chatId}`));
    const tabs = layout.tabs.flatMap((tab) => {
      const opening = tab.kind === viewTabKind ? openingOf(tab) : undefined;
      // A file belongs to the task in which it was opened.
      if (!opening || opening.file) return [];
      return [toViewTab(opening.appId, opening, tab.title ?? '')];
    });
    if (tabs.length === 0) return;
    const isShown = tabs.some((tab) => keyOfTab(tab) === layout.activeKey);
    store.set(workbenchLayoutStore(`${identityKey}:${copyId}`), {
      ...layout,
      tabs,
      activeKey: isShown ? layout.activeKey : keyOfTab(tabs[0]!),
      isOpen: layout.isOpen && isShown,
    });
  };
}

/** Opens the applications' views of a task beside a copy that was made elsewhere, when the user first sees the copy. */
export function useInheritedViews({ id, forkedFrom }: PanelChat): void {
  const store = useStore();
  const layoutAtom = useLayoutAtom(id);
  const copyViews = useCopyViews();
  const inherit = useEffectEvent(() => {
    if (!forkedFrom || store.get(layoutAtom) !== closedLayout) return;
    // From now on the copy has a layout of its own.
    store.set(layoutAtom, { ...closedLayout });
    copyViews(forkedFrom.chatId, id);
  });
  useEffect(() => inherit(), [id]);
}

/** Returns the operations on a task's panel. The caller does not render again when the panel changes. */
export function useTaskPanel(chatId: string, { isBackground, isSpace }: PanelPlace = {}) {
  const layoutAtom = useLayoutAtom(chatId);
  const store = useStore();
  return useMemo(() => {
    const update = (change: (layout: PanelLayout) => PanelLayout): void =>
      store.set(layoutAtom, change(store.get(layoutAtom)));
    /** Shows the tab. It replaces an open tab of the same kind and id. */
    const open = (tab: PanelTab): void => update((layout) => withTab(layout, tab));
    const close = (tab: PanelTab): void => update((layout) => withoutTab(layout, tab));
    return {
      open,
      openFile: (path: string, { name = fileNameOf(path) }: { name?: string } = {}) =>
        open({ kind: 'file', id: path, title: name }),
      /** Returns the tab as it is now, or undefined if it is closed. */
      find: (tab: PanelTab) =>
        store.get(layoutAtom).tabs.find((other) => keyOfTab(other) === keyOfTab(tab)),
      /** Adds or replaces a tab without showing it. */
      put: (tab: PanelTab) => update((layout) => withQuietTab(layout, tab)),
      /** Closes a tab without asking, for example because its content is gone. */
      close,
      /** Closes a tab for the user, who may have to decide about unsaved work first. */
      requestClose: (tab: PanelTab, onClosed?: () => void): void => {
        const finish = (): void => {
          close(tab);
          onClosed?.();
        };
        const type = contributionRegistry.list('panelTabs').find(({ kind }) => kind === tab.kind);
        if (type?.mayClose) {
          type.mayClose(tab, chatId).then((mayClose) => mayClose && finish(), showErrorToast);
        } else finish();
      },
      toggle: () => update((layout) => toggled(layout, listTabTypes({ isBackground, isSpace }))),
      uncover: (fitsBeside: boolean) => update((layout) => uncovered(layout, fitsBeside)),
      resize: (share: number) => update((layout) => ({ ...layout, share })),
      setMaximized: (isMaximized: boolean) => update((layout) => ({ ...layout, isMaximized })),
    };
  }, [store, layoutAtom, chatId, isBackground, isSpace]);
}
