import { useMutation, useQuery } from '@tanstack/react-query';
import { useHiddenEntries } from '#renderer/platform/workbench/window-layout.ts';
import { Status } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { avatarColors, useAvatarPreferences } from '#renderer/platform/account/account-avatar.tsx';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { useAccountStatus } from '#renderer/platform/account/use-account-status.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  SettingsChoice,
  SettingsGroup,
  SettingsRow,
} from '#renderer/platform/workbench/settings-row.tsx';
import { resolveCloudAccountBindingState, resolveProfileUser } from './profile-rules.ts';

const emojis = ['🙂', '🦊', '🐼', '🌻', '☕', '🚀'];

const bindingTones = {
  authenticated: 'ok',
  requiresAccess: 'warning',
  pending: 'busy',
  invalid: 'error',
} as const;

/** Shows the account's details. A row appears only if the account service has something for it. */
export default function ProfileSection() {
  const reading = useIdentityReading();
  const status = useAccountStatus().data;
  const signedIn = reading.kind === 'known' ? reading.account : undefined;
  const user = resolveProfileUser(status, { id: signedIn?.userId, email: signedIn?.email });
  const hasPlan = !useHiddenEntries('userProfile').includes('subscription');
  const plan = hasPlan && (status?.planName ?? user?.tier);
  return (
    <SettingsGroup>
      {user?.email && <SettingsRow title={t('profile.email')}>{user.email}</SettingsRow>}
      {plan && <SettingsRow title={t('profile.plan')}>{plan}</SettingsRow>}
      <CloudAccountRow uid={user?.sorvelAccountUid} />
      <DataSharingRow />
      <AvatarRows />
    </SettingsGroup>
  );
}

function CloudAccountRow({ uid }: { uid?: string }) {
  const binding = useQuery(useRpc().auth.getCloudAccountBinding.queryOptions()).data;
  if (!binding || (!binding.isBound && binding.status === null)) return null;
  const state = resolveCloudAccountBindingState(binding);
  return (
    <SettingsRow title={t('profile.cloudAccount')} text={uid}>
      <Status tone={bindingTones[state]}>{t(`profile.cloudAccount.${state}`)}</Status>
    </SettingsRow>
  );
}

function DataSharingRow() {
  const { auth } = useRpc();
  const { data: policy, refetch } = useQuery(auth.getDataPolicy.queryOptions());
  const change = useMutation({
    ...auth.setDataPolicy.mutationOptions(),
    onSuccess: () => refetch(),
  });
  if (!policy) return null;
  return (
    <SettingsRow title={t('profile.dataSharing')}>
      <Switch
        label={t('profile.dataSharing')}
        isOn={policy.agreed}
        isDisabled={change.isPending}
        onChange={(shared) => change.mutate({ shared })}
      />
    </SettingsRow>
  );
}

function AvatarRows() {
  const [avatar, setAvatar] = useAvatarPreferences();
  const chooseGlyph = (glyph: string): void =>
    setAvatar(
      glyph === 'initial'
        ? { ...avatar, mode: 'initial' }
        : { ...avatar, mode: 'emoji', emoji: glyph },
    );
  return (
    <>
      <SettingsChoice
        title={t('profile.avatar')}
        value={avatar.mode === 'emoji' ? avatar.emoji : 'initial'}
        options={[
          { value: 'initial', label: t('profile.avatar.initial') },
          ...emojis.map((emoji) => ({ value: emoji, label: emoji })),
        ]}
        onChange={chooseGlyph}
      />
      <SettingsChoice
        title={t('profile.color')}
        value={avatar.color}
        options={avatarColors.map((value) => ({ value, label: t(`profile.color.${value}`) }))}
        onChange={(color) => setAvatar({ ...avatar, color })}
      />
    </>
  );
}
