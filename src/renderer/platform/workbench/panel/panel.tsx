import {
  ArrowLeft,
  Maximize2,
  Minimize2,
  PanelRightClose,
  Plus,
  X,
  type LucideIcon,
} from 'lucide-react';
import { atom, type Getter, useAtomValue } from 'jotai';
import { Tabs } from 'radix-ui';
import { type KeyboardEvent, Suspense, useEffect, useMemo, useRef, useState } from 'react';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { classNames } from '../../design/class-names.ts';
import { Button } from '../../design/button.tsx';
import { IconButton } from '../../design/icon-button.tsx';
import { Menu } from '../../design/menu.tsx';
import { Picture } from '../../design/picture.tsx';
import { t } from '../../locale/t.ts';
import { ErrorBoundary } from '../error-boundary.tsx';
import { keyOfTab, listTabTypes, usePanelLayout, useTaskPanel } from './panel-state.ts';
import type { PanelChat, PanelTab, PanelTabType } from './panel-types.ts';

/** This many tabs stay mounted, so that they keep their scroll position and zoom. */
const maxMountedTabs = 5;

interface TabEntry {
  tab: PanelTab;
  type: PanelTabType;
}

interface PanelProps {
  chat: PanelChat;
  subChatId: string;
  /** False where the panel has no room beside the conversation. */
  canMaximize: boolean;
}

/** Renders the tabs of a task's panel and the content of the active one. */
export function Panel({ chat, subChatId, canMaximize }: PanelProps) {
  const layout = usePanelLayout(chat.id);
  const panel = useTaskPanel(chat.id);
  const types = listTabTypes(chat);
  // A stored tab may belong to a feature that is no longer there.
  const entries = layout.tabs.flatMap((tab) => {
    const type = types.find(({ kind }) => kind === tab.kind);
    // Element ids are built from the key, and must not contain spaces.
    return type ? [{ tab, type, key: encodeURIComponent(keyOfTab(tab).toWellFormed()) }] : [];
  });
  const active = entries.find(({ tab }) => keyOfTab(tab) === layout.activeKey) ?? entries[0];
  // Tabs are mounted when they are first shown, so that a restored panel loads one viewer only.
  const mounted = useRecent(active?.key ?? '');
  return (
    <Tabs.Root
      asChild
      value={active?.key}
      onValueChange={(value) => panel.open(entries.find(({ key }) => key === value)!.tab)}
    >
      <section
        aria-label={t('panel.label')}
        className="flex h-full min-h-0 flex-1 flex-col bg-canvas"
      >
        <div className="flex h-12 shrink-0 items-center gap-0.5 pr-3 pl-1">
          {!canMaximize && (
            <Button kind="quiet" icon={ArrowLeft} className="px-2" onClick={panel.toggle}>
              {t('panel.back')}
            </Button>
          )}
          <Tabs.List
            aria-label={t('panel.tabs')}
            className="flex min-w-0 [scrollbar-width:none] gap-0.5 overflow-x-auto p-1"
          >
            {entries.map(({ tab, type, key }) => (
              <TabButton
                key={key}
                value={key}
                title={tab.title ?? t(type.title)}
                icon={type.iconOf?.(tab) ?? type.icon}
                image={type.imageOf?.(tab)}
                isActive={key === active?.key}
                onClose={(onClosed) => panel.requestClose(tab, onClosed)}
              />
            ))}
          </Tabs.List>
          <TabMenu chat={chat} entries={entries} />
          <div className="flex-1" />
          {canMaximize && (
            <>
              <IconButton
                icon={layout.isMaximized ? Minimize2 : Maximize2}
                label={t(layout.isMaximized ? 'panel.restore' : 'panel.maximize')}
                onClick={() => panel.setMaximized(!layout.isMaximized)}
              />
              <IconButton icon={PanelRightClose} label={t('panel.hide')} onClick={panel.toggle} />
            </>
          )}
        </div>
        <div className="relative min-h-0 flex-1">
          {entries.map(({ tab, type, key }) => (
            <Tabs.Content
              key={key}
              value={key}
              forceMount
              tabIndex={-1}
              inert={key !== active?.key}
              aria-hidden={key !== active?.key}
              className="absolute inset-0 flex flex-col outline-none data-[state=inactive]:invisible"
            >
              {mounted.includes(key) && (
                <ErrorBoundary>
                  <Suspense>
                    <type.component
                      chat={chat}
                      subChatId={subChatId}
                      tab={tab}
                      isActive={key === active?.key}
                    />
                  </Suspense>
                </ErrorBoundary>
              )}
            </Tabs.Content>
          ))}
        </div>
      </section>
    </Tabs.Root>
  );
}

/** Offers the listed kinds of tab, and the open tabs, since those may have scrolled out of view. */
function TabMenu({ chat, entries }: { chat: PanelChat; entries: TabEntry[] }) {
  const panel = useTaskPanel(chat.id);
  const { isBackground, isSpace } = chat;
  const toItem = ({ tab, type }: TabEntry) => ({
    label: tab.title ?? t(type.title),
    icon: type.iconOf?.(tab) ?? type.icon,
    onSelect: () => panel.open(tab),
  });
  const listed = listTabTypes(chat)
    .filter(({ isListed }) => isListed)
    .map((type) => toItem({ type, tab: { kind: type.kind, id: '' } }));
  const newTabs = useMemo(
    () => atom((get) => readNewTabs(get, { isBackground, isSpace })),
    [isBackground, isSpace],
  );
  const offered = useAtomValue(newTabs).map(toItem);
  const added = [...listed, ...offered];
  const open = entries.filter(({ tab }) => tab.id !== '').map(toItem);
  return (
    <Menu entries={open.length > 0 ? [...added, { heading: t('panel.tabs') }, ...open] : added}>
      <IconButton icon={Plus} label={t('panel.newTab')} />
    </Menu>
  );
}

function readNewTabs(
  get: Getter,
  chat: Pick<PanelChat, 'isBackground' | 'isSpace'>,
): Pick<TabEntry, 'tab' | 'type'>[] {
  return listTabTypes(chat).flatMap((type) =>
    type.newTabs ? get(type.newTabs).map((tab) => ({ tab, type })) : [],
  );
}

function useRecent(key: string): string[] {
  const [recent, setRecent] = useState([key]);
  if (recent[0] !== key) {
    setRecent([key, ...recent.filter((other) => other !== key)].slice(0, maxMountedTabs));
  }
  return recent;
}

interface TabButtonProps {
  value: string;
  title: string;
  icon: LucideIcon;
  image: string | undefined;
  isActive: boolean;
  /** `onClosed` is called only if the tab does close. */
  onClose: (onClosed?: () => void) => void;
}

function TabButton({ value, title, icon: Icon, image, isActive, onClose }: TabButtonProps) {
  const [broken, setBroken] = useState<string>();
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!isActive) return undefined;
    // It also runs at once.
    const observer = new ResizeObserver(() =>
      button.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' }),
    );
    observer.observe(button.current!.parentElement!);
    return () => observer.disconnect();
  }, [isActive]);
  const closeByKey = ({ key, repeat, currentTarget }: KeyboardEvent): void => {
    // The next tab gets the focus, so a key that is held down would close that one too.
    if (key !== 'Delete' || repeat) return;
    const next = currentTarget.nextElementSibling ?? currentTarget.previousElementSibling;
    onClose(() => next instanceof HTMLElement && next.focus());
  };
  return (
    <Tabs.Trigger
      ref={button}
      value={value}
      title={title}
      aria-keyshortcuts="Delete"
      onKeyDown={closeByKey}
      onAuxClick={(event) => event.button === 1 && onClose()}
      className={classNames(
        'flex h-8 shrink-0 items-center gap-1.5 rounded-control pl-2.5 transition-colors',
        isActive
          ? 'max-w-52 bg-pressed pr-1'
          : 'max-w-36 pr-2.5 text-muted hover:bg-hover hover:text-ink',
      )}
    >
      {image && image !== broken ? (
        <Picture src={image} alt="" className="size-4 shrink-0" onError={() => setBroken(image)} />
      ) : (
        <Icon size={15} aria-hidden />
      )}
      <span className="truncate">{escapeHidden(title)}</span>
      {/* A tab may not contain another control, so the keyboard closes it with Delete. */}
      <span
        aria-hidden
        title={t('panel.closeTab')}
        hidden={!isActive}
        className="flex size-5 shrink-0 items-center justify-center rounded text-muted hover:bg-pressed"
        onMouseDown={(event) => {
          event.preventDefault();
          event.stopPropagation();
        }}
        onClick={() => onClose()}
      >
        <X size={13} />
      </span>
    </Tabs.Trigger>
  );
}
