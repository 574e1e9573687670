import { createContext, use, useEffect, useEffectEvent, useState, type ComponentType } from 'react';
import { ErrorState } from '../design/states.tsx';

interface TabSnapshot {
  activeTabId?: string;
  tabs: { id: string; url: string; loadState: 'loading' | 'loaded' | 'failed' | 'crashed' }[];
}

/** What the pane needs of the in-app browser. */
interface PreviewBrowser {
  useTabs: (scopeId: string) => TabSnapshot | undefined;
  reload: (scopeId: string, tabId: string) => Promise<TabSnapshot>;
  applySnapshot: (scopeId: string, snapshot: TabSnapshot) => void;
  Tabs: ComponentType<{ scopeId: string; isVisible: boolean }>;
}

export const PreviewBrowserContext = createContext<PreviewBrowser | undefined>(undefined);

interface PaneProps {
  ticket: { scopeId: string; tabId: string; snapshot: TabSnapshot };
  isVisible: boolean;
  /** Receives the reload function while the pane is mounted. */
  onRefreshChange: (reload: (() => void) | undefined) => void;
  onSourceAvailable: (isAvailable: boolean) => void;
}

/** Shows a file in the conversation's browser tabs, inside an artifact's detail view. */
export function ArtifactWebPreviewPane({
  ticket,
  isVisible,
  onRefreshChange,
  onSourceAvailable,
}: PaneProps) {
  const browser = use(PreviewBrowserContext)!;
  const { scopeId } = ticket;
  const { tabs, activeTabId } = browser.useTabs(scopeId) ?? ticket.snapshot;
  const active = tabs.find(({ id }) => id === activeTabId);
  const [hasReloadFailed, setHasReloadFailed] = useState(false);

  const reload = (): void => {
    if (!active) return;
    setHasReloadFailed(false);
    browser.reload(scopeId, active.id).then(
      (snapshot) => browser.applySnapshot(scopeId, snapshot),
      () => setHasReloadFailed(true),
    );
  };
  const reloadLatest = useEffectEvent(reload);
  useEffect(() => {
    onRefreshChange(() => reloadLatest());
    return () => onRefreshChange(undefined);
  }, [onRefreshChange]);

  const source = ticket.snapshot.tabs.find(({ id }) => id === ticket.tabId);
  const showsSource =
    active !== undefined && withoutFragment(active.url) === withoutFragment(source?.url);
  useEffect(() => onSourceAvailable(showsSource), [onSourceAvailable, showsSource]);

  const loadState = hasReloadFailed ? 'failed' : (active?.loadState ?? 'unavailable');
  const state = loadState === 'loaded' ? 'ready' : loadState;
  const isWorking = state === 'ready' || state === 'loading';
  return (
    <div
      data-state={state}
      aria-busy={state === 'loading'}
      className="flex min-h-0 flex-1 flex-col"
    >
      <browser.Tabs scopeId={scopeId} isVisible={isVisible && isWorking} />
      {!isWorking && <ErrorState error={undefined} onRetry={active && reload} />}
    </div>
  );
}

function withoutFragment(url: string | undefined): string | undefined {
  return url?.replace(/#.*/s, '');
}
