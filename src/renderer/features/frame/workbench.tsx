import { disposeAll } from '#shared/async/disposable.ts';
import { useAtom, useAtomValue } from 'jotai';
import { Dialog } from 'radix-ui';
import { useEffect } from 'react';
import { DialogContent, useReturnFocus } from '#renderer/platform/design/dialog-content.tsx';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { SplitHandle } from '#renderer/platform/design/split.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { followDeepLinks } from '#renderer/platform/workbench/deep-links.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';
import { listenForShortcuts } from '#renderer/platform/workbench/shortcuts.ts';
import {
  isDrawerOpenAtom,
  isSidebarShownAtom,
  sidebarWidthAtom,
  sidebarWidths,
  useIsNarrow,
} from '#renderer/platform/workbench/sidebar-state.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { MainArea } from './main-area.tsx';
import { Sidebar } from './sidebar.tsx';

/** Renders the main window for a signed-in user. */
export function Workbench() {
  useEffect(() => {
    const ends = [
      listenForShortcuts({ commands: commandRegistry, onFailure: showErrorToast, isMac }),
      followDeepLinks({
        desktop: getDesktopApi(),
        commands: commandRegistry,
        navigation: mainNavigation,
        log: createPageLogger('DeepLinks'),
      }),
    ];
    return () => disposeAll(ends);
  }, []);
  return (
    <div className="flex h-full">
      {useIsNarrow() ? <SidebarDrawer /> : <SidebarColumn />}
      <MainArea />
      <Slot name="global-dialogs" />
    </div>
  );
}

function SidebarColumn() {
  const [width, setWidth] = useAtom(sidebarWidthAtom);
  if (!useAtomValue(isSidebarShownAtom)) return null;
  return (
    <>
      <div className="shrink-0" style={{ width }}>
        <Sidebar />
      </div>
      <SplitHandle
        label={t('workbench.sidebar')}
        side="left"
        size={width}
        min={sidebarWidths.min}
        max={sidebarWidths.max}
        defaultSize={sidebarWidths.default}
        onResize={setWidth}
      />
    </>
  );
}

function SidebarDrawer() {
  const [isOpen, setIsOpen] = useAtom(isDrawerOpenAtom);
  const view = useMainView(mainNavigation);
  // Close the drawer after navigation, so that the chosen view is visible.
  useEffect(() => setIsOpen(false), [view, setIsOpen]);
  useEffect(() => mainNavigation.onRevisited(() => setIsOpen(false)), [setIsOpen]);
  return (
    <Dialog.Root open={isOpen} onOpenChange={setIsOpen}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-30 animate-appear bg-scrim" />
        <DrawerContent />
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function DrawerContent() {
  const returnFocus = useReturnFocus();
  return (
    <DialogContent
      aria-describedby={undefined}
      data-keeps-shortcuts
      // Do not focus the first button, because its tooltip would cover the list.
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        (event.currentTarget as HTMLElement).focus();
      }}
      onCloseAutoFocus={(event) => {
        returnFocus(event);
        if (document.activeElement !== document.body) return;
        // The user has opened another view, whose message box could not take the focus from the drawer.
        commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS).catch(() => {});
      }}
      className="fixed inset-y-0 left-0 z-30 w-[min(300px,85vw)] animate-slide-in shadow-floating outline-none"
    >
      <Dialog.Title className="sr-only">{t('workbench.sidebar')}</Dialog.Title>
      <Sidebar />
    </DialogContent>
  );
}
