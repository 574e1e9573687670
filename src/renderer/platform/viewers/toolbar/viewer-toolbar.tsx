import { Minus, Plus } from 'lucide-react';
import { Suspense, useState, useSyncExternalStore, type ReactNode } from 'react';
import { Button } from '../../design/button.tsx';
import { IconButton } from '../../design/icon-button.tsx';
import { Menu } from '../../design/menu.tsx';
import { t } from '../../locale/t.ts';
import { contributionRegistry } from '../../workbench/contributions.ts';
import type { ViewedFile, ViewerPages } from '../../workbench/viewer-types.ts';
import type { ViewerToolbarHost } from '../../workbench/toolbar-host.ts';
import type { ViewerToolbarState } from '../../workbench/toolbar-messages.ts';
import type { Zoom } from './use-toolbar-zoom.ts';

interface ViewerToolbarProps {
  file: ViewedFile;
  host: ViewerToolbarHost;
  pages: ViewerPages | undefined;
  /** Controls at the left end. */
  children?: ReactNode;
}

export function ViewerToolbar({ file, host, pages, children }: ViewerToolbarProps) {
  const { toolbar, toolbarReady } = useSyncExternalStore(host.subscribe, host.snapshot);
  const { zoom, readOnlyLabel } = (toolbarReady && toolbar) || {};
  return (
    <div
      role="group"
      aria-label={t('viewer.toolbar')}
      className="@container flex h-10 shrink-0 items-center gap-1 border-b border-line pr-3 pb-1 pl-2"
    >
      {children}
      {pages && pages.total > 1 && <PageControl {...pages} />}
      {zoom?.enabled && (
        <ZoomControl
          zoom={zoom}
          onZoom={(value) => void host.perform({ action: 'set-zoom', value })}
        />
      )}
      <span className="flex-1 truncate px-1 text-small text-muted">{readOnlyLabel}</span>
      <Suspense>
        {contributionRegistry.list('viewerActions').map(({ id, component: Action }) => (
          <Action key={id} file={file} />
        ))}
      </Suspense>
    </div>
  );
}

function PageControl({ current, total, goTo }: ViewerPages) {
  const [typed, setTyped] = useState<string>();
  return (
    <form
      className="flex shrink-0 items-center gap-1.5 px-1 text-muted tabular-nums"
      onSubmit={(event) => {
        event.preventDefault();
        if (typed) goTo(Math.min(total, Math.max(1, Number(typed))));
        setTyped(undefined);
      }}
    >
      <input
        aria-label={t('viewer.page')}
        inputMode="numeric"
        value={typed ?? current}
        className="h-6 w-10 rounded-md border border-line-strong bg-raised text-center text-ink"
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => setTyped(target.value.replaceAll(/\D/g, ''))}
        onBlur={() => setTyped(undefined)}
      />
      <span>{t('viewer.ofPages', { total })}</span>
    </form>
  );
}

interface ZoomControlProps {
  zoom: NonNullable<ViewerToolbarState['zoom']>;
  onZoom: (zoom: Zoom) => void;
}

function ZoomControl({ zoom, onZoom }: ZoomControlProps) {
  const { value, fitLabel, fitting = false } = zoom;
  const levels = zoom.levels.toSorted((a, b) => a - b);
  const smaller = levels.findLast((level) => level < value - 0.01);
  const larger = levels.find((level) => level > value + 0.01);
  const entries = [
    ...(fitLabel ? [{ label: fitLabel, isChecked: fitting, onSelect: () => onZoom('fit') }] : []),
    ...levels.map((level) => ({
      label: toPercent(level),
      isChecked: !fitting && level === value,
      onSelect: () => onZoom(level),
    })),
  ];
  return (
    <div className="flex shrink-0 items-center">
      <IconButton
        icon={Minus}
        label={t('viewer.zoomOut')}
        className="@max-sm:hidden"
        disabled={!smaller}
        onClick={() => smaller && onZoom(smaller)}
      />
      <Menu entries={entries}>
        <Button
          kind="quiet"
          size="small"
          aria-label={t('viewer.zoom', { value: toPercent(value) })}
          className="w-14 tabular-nums"
        >
          {toPercent(value)}
        </Button>
      </Menu>
      <IconButton
        icon={Plus}
        label={t('viewer.zoomIn')}
        className="@max-sm:hidden"
        disabled={!larger}
        onClick={() => larger && onZoom(larger)}
      />
    </div>
  );
}

function toPercent(factor: number): string {
  return `${Math.round(factor * 100)}%`;
}
