import { disposeAll } from '#shared/async/disposable.ts';
import { Hand, PanelRight } from 'lucide-react';
import {
  Suspense,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
} from 'react';
import { flushSync } from 'react-dom';
import { Button } from '../design/button.tsx';
import { IconButton } from '../design/icon-button.tsx';
import { SplitHandle } from '../design/split.tsx';
import { t } from '../locale/t.ts';
import { useSidebarContent } from './use-sidebar.ts';
import { viewedConversation } from './viewed-conversation.ts';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';
import { ErrorBoundary } from '../workbench/error-boundary.tsx';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { useTabToClose } from './active-tab.ts';
import {
  defaultPanelShare,
  listTabTypes,
  usePanelLayout,
  useTaskPanel,
} from '../workbench/panel/panel-state.ts';
import type { PanelChat } from '../workbench/panel/panel-types.ts';
import { Panel } from '../workbench/panel/panel.tsx';
import { CoveredContext, UncoverContext } from '../workbench/panel/uncover-conversation.ts';

const minContentWidth = 380;
const minPanelWidth = 340;
const shortcut = 'mod+j';

interface PanelLayoutProps {
  chat: PanelChat;
  subChatId: string;
  children: ReactNode;
}

/** Places a task's panel beside its children. Where both do not fit, the open panel covers them. */
export function PanelLayout({ chat, subChatId, children }: PanelLayoutProps) {
  const layout = usePanelLayout(chat.id);
  const panel = useTaskPanel(chat.id, chat);
  const [area, total] = useWidth();
  useEffect(
    () =>
      commandRegistry.register(RENDERER_COMMANDS.PANEL_TOGGLE, panel.toggle, {
        title: 'panel.toggle',
        shortcut,
      }),
    [panel],
  );
  useTabToClose(layout, panel.requestClose);
  const uncover = useCallback((): void => {
    // Whoever clicks quickly may have left the task already.
    if (area.current) panel.uncover(fitsBesideIn(widthOf(area.current)));
  }, [panel, area]);
  const uncoverNow = useCallback(() => flushSync(uncover), [uncover]);
  // Whoever comes to a task, for example from a notification, looks for its conversation.
  useEffect(() => {
    uncover();
    const ends = [mainNavigation.subscribe(uncover), mainNavigation.onRevisited(uncover)];
    return () => disposeAll(ends);
  }, [uncover]);
  const isWaiting = useSidebarContent()?.tasks.get(chat.id)?.state === 'waiting';
  const maxWidth = total - minContentWidth;
  const fitsBeside = fitsBesideIn(total);
  const isCovering = layout.isOpen && (layout.isMaximized || !fitsBeside);
  useEffect(() => (isCovering ? viewedConversation.cover() : undefined), [isCovering]);
  const width = Math.round(Math.max(minPanelWidth, Math.min(maxWidth, layout.share * total)));
  return (
    <div ref={area} className="relative flex min-h-0 flex-1">
      <div inert={isCovering} className="@container/task isolate flex min-w-0 flex-1 flex-col">
        <CoveredContext value={isCovering}>
          <UncoverContext value={uncoverNow}>{children}</UncoverContext>
        </CoveredContext>
      </div>
      {layout.isOpen && !isCovering && (
        <SplitHandle
          label={t('panel.label')}
          side="right"
          size={width}
          min={minPanelWidth}
          max={maxWidth}
          defaultSize={defaultPanelShare * total}
          onResize={(size) => panel.resize(size / total)}
        />
      )}
      {layout.isOpen && (
        <div
          className={isCovering ? 'absolute inset-0 flex flex-col' : 'shrink-0'}
          style={isCovering ? undefined : { width }}
        >
          {isCovering && isWaiting && <HiddenQuestion onShow={() => panel.uncover(fitsBeside)} />}
          <Panel chat={chat} subChatId={subChatId} canMaximize={fitsBeside} />
        </div>
      )}
      <PanelCompanions chat={chat} subChatId={subChatId} />
    </div>
  );
}

/** Lets features follow an open task for their tabs. */
export function PanelCompanions({ chat, subChatId }: Omit<PanelLayoutProps, 'children'>) {
  return listTabTypes(chat).map(
    ({ kind, companion: Companion }) =>
      Companion && (
        <ErrorBoundary key={kind} subject={subChatId} fallback={() => null}>
          <Suspense>
            <Companion key={subChatId} chat={chat} subChatId={subChatId} />
          </Suspense>
        </ErrorBoundary>
      ),
  );
}

/** Tells that a task waits for the user, who does not see its conversation. */
export function HiddenQuestion({ onShow }: { onShow: () => void }) {
  return (
    <div role="status" className="flex items-center gap-2 bg-accent-soft px-4 py-2">
      <Hand size={16} className="shrink-0 text-accent" aria-hidden />
      <span className="flex-1">{t('panel.question')}</span>
      <Button size="small" onClick={onShow}>
        {t('panel.question.show')}
      </Button>
    </div>
  );
}

/** Renders the header button that opens the panel. The open panel has its own button to close it. */
export function PanelToggle({ chatId, isBackground }: { chatId: string; isBackground?: boolean }) {
  const { toggle } = useTaskPanel(chatId, { isBackground });
  const { isOpen, tabs } = usePanelLayout(chatId);
  if (isOpen || (isBackground && tabs.length === 0)) return null;
  // Tasks in the background have a list of their files.
  const label = t(isBackground ? 'panel.toggle' : 'panel.show');
  return <IconButton icon={PanelRight} label={label} shortcut={shortcut} onClick={toggle} />;
}

function fitsBesideIn(width: number): boolean {
  return width >= minContentWidth + minPanelWidth;
}

function widthOf(element: HTMLElement): number {
  return element.clientWidth || window.innerWidth;
}

/** Returns a ref for an element, and its width. */
export function useWidth() {
  const element = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(window.innerWidth);
  useLayoutEffect(() => {
    const measured = element.current!;
    const measure = (): void => setWidth(widthOf(measured));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, []);
  return [element, width] as const;
}
