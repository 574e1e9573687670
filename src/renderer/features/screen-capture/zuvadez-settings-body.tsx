import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { type ScreenCaptureMode, screenCaptureShortcuts } from '#shared/screen-capture.ts';

/** Lets the user choose the shortcut that captures the window in front. */
export default function ZuvadezSettingsBody() {
  const { quickPick } = useRpc();
  const queryClient = useQueryClient();
  const query = quickPick.getScreenCapture.queryOptions();
  const { data } = useQuery(query);
  const change = useMutation({
    ...quickPick.setScreenCaptureMode.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(query),
  });
  if (!data) return null;
  const { mode, support } = data;
  const product = getLocalizedDisplayName([document.documentElement.lang]);
  const describe = (): string => {
    if (support.isSupported) {
      return change.data === false
        ? t('zuvadez.notRegistered', { product })
        : t('zuvadez.shortcut.text');
    }
    return support.unsupportedReason === 'platform_unsupported'
      ? t('zuvadez.unsupported.platform')
      : t('zuvadez.unsupported.version', { version: support.requiredMacOSVersion });
  };
  const options: { value: ScreenCaptureMode; label: string }[] = [
    { value: 'none', label: t('zuvadez.off') },
    ...Object.entries(screenCaptureShortcuts).map(([value, keys]) => ({
      value: value as ScreenCaptureMode,
      label: nameKeys(keys.replace('cmd', 'mod').replace('opt', 'alt')),
    })),
  ];
  return (
    <SettingsGroup>
      <SettingsChoice
        title={t('zuvadez.shortcut')}
        text={describe()}
        value={mode}
        options={options}
        onChange={(next) => change.mutate({ mode: next })}
      />
    </SettingsGroup>
  );
}
