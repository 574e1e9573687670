import {
  ArrowLeft,
  ArrowRight,
  Copy,
  Download,
  EllipsisVertical,
  ExternalLink,
  RotateCw,
  X,
} from 'lucide-react';
import type { RefObject } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { useShortcutOf } from '#renderer/platform/workbench/shortcut-settings.ts';
import type { InAppBrowserTabSnapshot } from '#shared/in-app-browser/records.ts';
import { AddressField } from './address-field.tsx';
import { siteShortcuts } from './site-shortcuts.ts';

export interface SiteActions {
  command: (command: 'back' | 'forward' | 'reload' | 'recover' | 'stop') => void;
  navigate: (url: string) => void;
  openOutside: () => void;
  showDownloads: () => void;
  close: () => void;
}

interface SiteToolbarProps {
  page: InAppBrowserTabSnapshot;
  isBlank: boolean;
  actions: SiteActions;
  addressField: RefObject<HTMLInputElement | null>;
}

/** Renders the buttons, the address and the menu of a page. */
export function SiteToolbar({ page, isBlank, actions, addressField }: SiteToolbarProps) {
  const { command } = actions;
  const closeShortcut = useShortcutOf(RENDERER_COMMANDS.TAB_CLOSE);
  const address = page.pendingUrl ?? page.url;
  const isLoading = page.loadState === 'loading';
  const copyAddress = (): void => {
    navigator.clipboard.writeText(address).catch(showErrorToast);
  };
  return (
    <div
      role="group"
      aria-label={t('browser.page')}
      className="flex items-center gap-0.5 px-2 pb-2"
    >
      <IconButton
        icon={ArrowLeft}
        label={t('guests.back')}
        disabled={!page.canGoBack}
        onClick={() => command('back')}
      />
      <IconButton
        icon={ArrowRight}
        label={t('guests.forward')}
        disabled={!page.canGoForward}
        onClick={() => command('forward')}
      />
      <IconButton
        icon={isLoading ? X : RotateCw}
        label={isLoading ? t('browser.stop') : t('guests.reload')}
        shortcut={isLoading ? undefined : siteShortcuts.reload}
        disabled={isBlank}
        className="mr-1"
        onClick={() => command(isLoading ? 'stop' : 'reload')}
      />
      <AddressField
        key={page.tabId}
        address={page.displayOrigin ?? page.filePath ?? address}
        field={addressField}
        isFocused={isBlank}
        onNavigate={actions.navigate}
      />
      <IconButton
        icon={ExternalLink}
        label={t('browser.openOutside')}
        disabled={address === ''}
        className="ml-1"
        onClick={actions.openOutside}
      />
      <Menu
        align="end"
        entries={[
          {
            label: t('browser.copyAddress'),
            icon: Copy,
            isDisabled: address === '',
            onSelect: copyAddress,
          },
          {
            label: t('browser.openOutside'),
            icon: ExternalLink,
            isDisabled: address === '',
            onSelect: actions.openOutside,
          },
          { label: t('browser.downloads'), icon: Download, onSelect: actions.showDownloads },
          'separator',
          {
            label: t('panel.closeTab'),
            icon: X,
            shortcut: closeShortcut,
            onSelect: actions.close,
          },
        ]}
      >
        <IconButton icon={EllipsisVertical} label={t('workbench.more')} />
      </Menu>
    </div>
  );
}
