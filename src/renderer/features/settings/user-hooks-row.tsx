import { useUserHooks } from '#renderer/platform/composer/user-hooks.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Says how many commands of the user's own run before or after the agent's steps, and where to define them. */
export default function UserHooksRow() {
  const hooks = useUserHooks();
  if (!hooks) return null;
  return (
    <SettingsGroup>
      <SettingsRow
        title={t('settings.permissions.hooks')}
        text={t('settings.permissions.hooks.text', { file: hooks.file })}
      >
        <span className="whitespace-nowrap text-muted">
          {t('settings.permissions.hooks.count', { count: hooks.count })}
        </span>
      </SettingsRow>
    </SettingsGroup>
  );
}
