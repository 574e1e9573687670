import { atom, useAtom, useAtomValue, useStore } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import { useWidth } from '#renderer/platform/tasks/panel-layout.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { AppViewProps } from './app-view.tsx';

const minAppWidth = 380;
export const minPaneWidth = 340;
export const defaultShare = 0.4;
export const paneShortcut = 'mod+j';

/** Says for each identity and application whether its conversation is shown, and how wide. */
const paneAtom = ownStoredAtom(
  'app-pane',
  z.object({ isOpen: z.boolean(), share: z.number().check(z.minimum(0), z.maximum(1)) }),
  { isOpen: true, share: defaultShare },
);

/** True while the conversation covers the application in a narrow window, which begins with the application. */
const isCoveringAtom = atom(false);
/** What to do once the conversation is there. A view outlives the page, and so has to leave it here. */
const afterOpeningAtom = atom<{ readonly run: (availableWidth: number) => void }>();

/** Keeps whether the conversation is shown, and how wide, for each application. It covers the application in a narrow window. */
export function usePane(appId: string) {
  const { identityKey } = usePageSession().scope;
  const store = useStore();
  const stored = paneAtom(`${identityKey}:${appId}`);
  const pane = useAtomValue(stored);
  const [area, total] = useWidth();
  const [isCovering, setCovering] = useAtom(isCoveringAtom);
  const [afterOpening, setAfterOpening] = useAtom(afterOpeningAtom);
  useEffect(() => () => setCovering(false), [setCovering]);
  const fitsBeside = total >= minAppWidth + minPaneWidth;
  const isOpen = fitsBeside ? pane.isOpen : isCovering;
  const setOpen = (next: boolean): void => {
    store.set(stored, { ...store.get(stored), isOpen: next });
    setCovering(next);
  };
  const withPane = (run: (availableWidth: number) => void): void => {
    setAfterOpening({ run });
    setOpen(true);
  };
  useEffect(() => {
    if (!isOpen || !afterOpening) return;
    setAfterOpening(undefined);
    afterOpening.run(total);
  }, [isOpen, afterOpening, setAfterOpening, total]);
  const toggle = useEffectEvent(() => setOpen(!isOpen));
  useEffect(
    () =>
      commandRegistry.register(RENDERER_COMMANDS.PANEL_TOGGLE, () => toggle(), {
        title: 'panel.toggle',
        shortcut: paneShortcut,
      }),
    [],
  );
  const setShare = (share: number): void => store.set(stored, { ...store.get(stored), share });
  const isCovered = isOpen && !fitsBeside;
  const maxWidth = total - minAppWidth;
  const width = Math.round(Math.max(minPaneWidth, Math.min(maxWidth, pane.share * total)));
  return { area, total, isOpen, isCovered, width, maxWidth, setOpen, setShare, withPane };
}

/** Returns what the view may do with the conversation beside it. */
export function createHost(
  { appId, viewId }: { appId: string; viewId: string },
  { setOpen, setShare, withPane }: ReturnType<typeof usePane>,
): AppViewProps['host'] {
  return {
    bindTitle: () => ({ publish() {}, dispose() {} }),
    reveal() {
      const shown = mainNavigation.getCurrent();
      if (shown.type === 'nkapp' && shown.appId === appId) return;
      mainNavigation.navigate({ type: 'nkapp', appId, viewId });
    },
    showComposer() {
      withPane(() => {
        commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_SHOW).catch(() => {});
      });
    },
    openTask({ chatId, kind }) {
      // The user's own agent answers there, and its place is not beside the application.
      if (kind === 'desk') {
        mainNavigation.navigate({ type: 'chat', chatId });
        return;
      }
      setOpen(true);
      mainNavigation.navigate({ type: 'nkapp', appId, viewId, chatId });
    },
    startConversation() {
      setOpen(true);
      mainNavigation.navigate({ type: 'nkapp', appId, viewId });
    },
    resizeConversation(size) {
      withPane((available) => {
        setShare(Math.min(1, size / available));
      });
    },
  };
}
