import { useAtomValue } from 'jotai';
import { ArrowLeft, CircleQuestionMark, PanelLeft } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { Button } from '../design/button.tsx';
import { IconButton } from '../design/icon-button.tsx';
import { useCaptionButtons } from './caption-buttons.ts';
import { languageAtom } from '../locale/language.ts';
import { t } from '../locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from './commands.ts';
import { findGuidePage } from './guide-pages.ts';
import { mainNavigation } from './main-navigation.ts';
import { useMainView } from './navigation.ts';
import { isSidebarShownAtom, useIsNarrow } from './sidebar-state.ts';
import { useShortcutOf } from './shortcut-settings.ts';

interface MainHeaderProps {
  title?: ReactNode;
  /** Leads back to the list that the view belongs to. */
  back?: { label: string; onClick: () => void };
  /** A menu that is rendered directly after the title. */
  menu?: ReactNode;
  /** Buttons at the right end. */
  children?: ReactNode;
}

/** Renders the header of a main view. */
export function MainHeader({ title, back, menu, children }: MainHeaderProps) {
  const isSidebarShown = useAtomValue(isSidebarShownAtom);
  const isNarrow = useIsNarrow();
  const captionButtons = useCaptionButtons();
  useWindowTitle(title);
  return (
    <header ref={captionButtons.ref} className="flex h-12 shrink-0 items-center gap-1 px-3">
      {(isNarrow || !isSidebarShown) && <SidebarToggle />}
      {back && (
        <Button kind="quiet" icon={ArrowLeft} className="px-2" onClick={back.onClick}>
          {back.label}
        </Button>
      )}
      {title && <h1 className="min-w-0 truncate px-1 font-medium">{title}</h1>}
      {menu}
      <div className="flex-1" />
      {children}
      <HelpButton />
      {captionButtons.width > 0 && (
        <div className="shrink-0" style={{ width: captionButtons.width }} />
      )}
    </header>
  );
}

/** Opens the guide at the page that explains the current view, if there is one. */
function HelpButton() {
  const page = findGuidePage(useMainView(mainNavigation));
  if (!page) return null;
  return (
    <IconButton
      icon={CircleQuestionMark}
      label={t('guide.title')}
      onClick={() => void mainNavigation.navigate({ type: 'guide', page })}
    />
  );
}

/** Sets the window's title, which the desktop shows in its task bar. */
function useWindowTitle(title: ReactNode): void {
  const language = useAtomValue(languageAtom);
  useEffect(() => {
    const application = getLocalizedDisplayName([language]);
    document.title = typeof title === 'string' ? `${title} – ${application}` : application;
  }, [title, language]);
}

export function SidebarToggle() {
  return (
    <IconButton
      icon={PanelLeft}
      label={t('workbench.toggleSidebar')}
      shortcut={useShortcutOf(RENDERER_COMMANDS.SIDEBAR_TOGGLE)}
      onClick={() => void commandRegistry.execute(RENDERER_COMMANDS.SIDEBAR_TOGGLE)}
    />
  );
}
