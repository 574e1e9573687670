import { useAtomValue } from 'jotai';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { SettingsText } from '#shared/apps/manifest.ts';
import { type AppSetting, appSettingFieldTypes } from '#shared/apps/settings.ts';
import { appFailures } from '../app-texts.ts';
import { SettingControl } from './setting-control.tsx';
import { useAppSettings } from './use-app-settings.ts';
import { type SettingCommits, useSettingCommit } from './use-setting-commit.ts';

/** Lets the user change the settings that an installed application declares. Shows nothing if there are none. */
export function AppSettingsSection({ appId }: { appId: string }) {
  const { settings, commits, error, refetch } = useAppSettings(appId);
  if (error) {
    return (
      <SettingsGroup title={t('applicationSettings.title')}>
        <ErrorState error={error} texts={appFailures} onRetry={() => void refetch()} />
      </SettingsGroup>
    );
  }
  if (settings.length === 0) return null;
  return (
    <SettingsGroup title={t('applicationSettings.title')}>
      {settings.map((setting) => (
        <SettingRow key={setting.field.key} setting={setting} commits={commits} />
      ))}
    </SettingsGroup>
  );
}

/** Controls that show the error of a refused change themselves. */
const controlsWithError = new Set<string>([
  'choice',
  'string',
  'password',
  'number',
  'shortcut',
  'stringList',
]);

function SettingRow({ setting, commits }: { setting: AppSetting; commits: SettingCommits }) {
  const { field } = setting;
  const isChinese = useAtomValue(languageAtom).startsWith('zh');
  const localize = (text: SettingsText): string =>
    typeof text === 'string' ? text : isChinese ? text.zh : text.en;
  const { commit, error, isPending } = useSettingCommit(field.key, commits);
  const isKnown = appSettingFieldTypes.includes(field.type);
  const problem = isKnown ? error : t('applicationSettings.unsupportedField');
  const label = localize(field.label);
  return (
    <SettingsRow title={label} text={field.description && localize(field.description)}>
      {isPending && <PendingIndicator label={t('applicationSettings.saving')} />}
      <SettingControl
        setting={setting}
        label={label}
        error={error}
        localize={localize}
        onChange={(value) => void commit(value)}
      />
      {problem && !controlsWithError.has(field.type) && (
        <p role="alert" className="w-full text-small text-danger">
          {problem}
        </p>
      )}
    </SettingsRow>
  );
}

/** Appears only if something takes longer than a moment. */
function PendingIndicator({ label }: { label: string }) {
  return (
    <span role="status" className="animate-late text-muted">
      <Spinner />
      <span className="sr-only">{label}</span>
    </span>
  );
}
