import { useSetAtom } from 'jotai';
import {
  Archive,
  ChevronsUpDown,
  LogOut,
  Pencil,
  Settings,
  Trash2,
  type LucideIcon,
} from 'lucide-react';
import { Avatar } from '#renderer/platform/design/avatar.tsx';
import { Menu, type MenuItem } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useIdentityReading } from '#renderer/platform/identity/page-context.ts';
import { useSignOut } from '#renderer/platform/identity/use-sign-out.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type Command,
  commandRegistry,
  RENDERER_COMMANDS,
} from '#renderer/platform/workbench/commands.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { isRenamingAtom } from './rename-dialog.tsx';

/** Shows the signed-in user and their menu at the foot of the sidebar. */
export function AccountMenu() {
  const reading = useIdentityReading();
  const signOut = useSignOut();
  const setIsRenaming = useSetAtom(isRenamingAtom);
  if (reading.kind !== 'known') return null;
  const { username, userId, orgName } = reading.account;
  const name = username ?? userId ?? '';
  const { SETTINGS_OPEN, ARCHIVE_OPEN, TRASH_OPEN } = RENDERER_COMMANDS;
  return (
    <Menu
      side="top"
      entries={[
        toEntry(SETTINGS_OPEN, Settings, 'settings.title'),
        toEntry(ARCHIVE_OPEN, Archive, 'putAway.archive'),
        toEntry(TRASH_OPEN, Trash2, 'putAway.trash'),
        'separator',
        { label: t('auth.rename.title'), icon: Pencil, onSelect: () => setIsRenaming(true) },
        { label: t('auth.signOut'), icon: LogOut, onSelect: () => signOut.mutate() },
      ]}
    >
      <button
        type="button"
        aria-label={t('workbench.account', { name: orgName ? `${name} ${orgName}` : name })}
        className="flex w-full items-center gap-2.5 rounded-control p-2 text-left transition-colors hover:bg-hover data-[state=open]:bg-hover"
      >
        <Avatar name={name} />
        <span className="min-w-0 flex-1">
          <span className="block truncate">{name}</span>
          {orgName && <span className="block truncate text-small text-muted">{orgName}</span>}
        </span>
        <ChevronsUpDown size={16} className="text-muted" aria-hidden />
      </button>
    </Menu>
  );
}

function toEntry(command: string, icon: LucideIcon, title: LabelKey): MenuItem {
  return {
    label: t(title),
    icon,
    shortcut: commandRegistry.shortcutOf(command),
    onSelect: () => void commandRegistry.execute(command as Command).catch(showErrorToast),
  };
}
