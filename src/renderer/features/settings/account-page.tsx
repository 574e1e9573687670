import { LogOut } from 'lucide-react';
import { useSignOut } from '#renderer/platform/identity/use-sign-out.ts';
import { Avatar } from '#renderer/platform/design/avatar.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { useIdentityReading } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';

export default function AccountPage() {
  const reading = useIdentityReading();
  const signOut = useSignOut();
  if (reading.kind !== 'known') return null;
  const { username, userId, orgName } = reading.account;
  const name = username ?? userId ?? '';
  return (
    <SettingsGroup>
      <div className="flex flex-wrap items-center gap-4 p-4">
        <Avatar name={name} size={44} />
        <div className="min-w-40 flex-1">
          <p className="truncate font-medium">{name}</p>
          {orgName && <p className="truncate text-muted">{orgName}</p>}
        </div>
        <Button icon={LogOut} isBusy={signOut.isPending} onClick={() => signOut.mutate()}>
          {t('auth.signOut')}
        </Button>
      </div>
      <p className="px-4 py-3 text-muted">{t('settings.account.text')}</p>
    </SettingsGroup>
  );
}
