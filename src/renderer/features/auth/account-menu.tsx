import { useQuery } from '@tanstack/react-query';
import {
  AppWindow,
  Archive,
  ChevronsUpDown,
  CircleQuestionMark,
  ExternalLink,
  Gauge,
  LogOut,
  MessageSquareText,
  Pencil,
  Settings,
  Trash2,
  type LucideIcon,
} from 'lucide-react';
import {
  useHasSettingsPage,
  useHiddenEntries,
} from '#renderer/platform/workbench/window-layout.ts';
import { Menu, type MenuItem } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { AccountAvatar } from '#renderer/platform/account/account-avatar.tsx';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSignOutFromWork } from '#renderer/platform/account/use-sign-out.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type Command,
  commandRegistry,
  RENDERER_COMMANDS,
} from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { hotkeysOf } from '#renderer/platform/workbench/shortcut-settings.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { useIdentityEntries } from './use-identity-entries.ts';

/** Shows the signed-in user and their menu at the foot of the sidebar. */
export function AccountMenu() {
  const reading = useIdentityReading();
  const signOut = useSignOutFromWork();
  const identities = useIdentityEntries();
  const hasUsage = useHasSettingsPage('usage');
  const hiddenIds = useHiddenEntries('global');
  const links = useQuery({
    ...useRpc().industryEditions.listMenuLinks.queryOptions(),
    enabled: false,
  });
  if (reading.kind !== 'known') return null;
  const { username, userId, orgName, avatarUrl } = reading.account;
  const name = username ?? userId ?? '';
  const { SETTINGS_OPEN, ARCHIVE_OPEN, TRASH_OPEN, ACCOUNT_RENAME, FEEDBACK_OPEN } =
    RENDERER_COMMANDS;
  return (
    <Menu
      side="top"
      isFullWidth
      onOpenChange={(isOpen) => {
        if (!isOpen) return;
        identities.reload();
        void links.refetch();
      }}
      entries={[
        ...identities.entries,
        toEntry(SETTINGS_OPEN, Settings, 'settings.title'),
        ...(hasUsage ? [{ label: t('usage.title'), icon: Gauge, onSelect: openUsage }] : []),
        ...(links.data ?? []).map(({ name: label, url, embeddedAppId: route }) => ({
          label,
          icon: route ? AppWindow : ExternalLink,
          onSelect: () => {
            if (route) mainNavigation.navigate({ type: 'embedded-app', route });
            else void openExternal(url);
          },
        })),
        {
          label: t('guide.title'),
          icon: CircleQuestionMark,
          onSelect: () => void mainNavigation.navigate({ type: 'guide' }),
        },
        'separator',
        toEntry(ARCHIVE_OPEN, Archive, 'putAway.archive'),
        toEntry(TRASH_OPEN, Trash2, 'putAway.trash'),
        'separator',
        ...(hiddenIds.includes('feedback')
          ? []
          : [toEntry(FEEDBACK_OPEN, MessageSquareText, 'feedback.button.label')]),
        toEntry(ACCOUNT_RENAME, Pencil, 'auth.rename.title'),
        { label: t('auth.signOut'), icon: LogOut, onSelect: () => signOut.mutate() },
      ]}
    >
      <button
        type="button"
        aria-label={t('workbench.account', { name: orgName ? `${name} ${orgName}` : name })}
        className="flex w-full items-center gap-1 rounded-control py-1.5 pr-2 pl-1 text-left transition-colors hover:bg-hover data-[state=open]:bg-hover"
      >
        <AccountAvatar name={name} imageUrl={avatarUrl} size={24} />
        <span className="min-w-0 flex-1">
          <span className="block truncate">{name}</span>{' '}
          {orgName && <span className="block truncate text-small text-muted">{orgName}</span>}
        </span>
        <ChevronsUpDown size={14} className="text-muted" aria-hidden />
      </button>
    </Menu>
  );
}

function openUsage(): void {
  commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'usage').catch(showErrorToast);
}

function toEntry(command: string, icon: LucideIcon, title: LabelKey): MenuItem {
  return {
    label: t(title),
    icon,
    shortcut: hotkeysOf(command).primary,
    onSelect: () => void commandRegistry.execute(command as Command).catch(showErrorToast),
  };
}
