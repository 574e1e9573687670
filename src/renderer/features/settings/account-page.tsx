import { LogOut, Pencil } from 'lucide-react';
import { useSignOutFromWork } from '#renderer/platform/account/use-sign-out.ts';
import { AccountAvatar } from '#renderer/platform/account/account-avatar.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { useIdentityReading } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';

export default function AccountPage() {
  const reading = useIdentityReading();
  const signOut = useSignOutFromWork();
  if (reading.kind !== 'known') return null;
  const { username, userId, orgName } = reading.account;
  const name = username ?? userId ?? '';
  return (
    <SettingsGroup>
      <div className="flex flex-wrap items-center gap-3 p-4">
        <AccountAvatar name={name} imageUrl={reading.account.avatarUrl} size={44} />
        <div className="min-w-40 flex-1">
          <p className="truncate font-medium">{name}</p>
          {orgName && <p className="truncate text-muted">{orgName}</p>}
        </div>
        <Button
          icon={Pencil}
          onClick={() => void commandRegistry.execute(RENDERER_COMMANDS.ACCOUNT_RENAME)}
        >
          {t('auth.rename.title')}
        </Button>
        <Button icon={LogOut} isBusy={signOut.isPending} onClick={() => signOut.mutate()}>
          {t('auth.signOut')}
        </Button>
      </div>
      <p className="px-4 py-3 text-muted">{t('settings.account.text')}</p>
    </SettingsGroup>
  );
}
