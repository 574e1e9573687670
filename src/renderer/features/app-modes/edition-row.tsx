import { useProfileOverride } from '#renderer/platform/configuration/profile-override.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { Editions } from './edition-menu.tsx';

/** Offers the editions among the settings. It is hidden while there is no choice. */
export default function EditionRow() {
  const snapshot = useProfileOverride()?.snapshot;
  if (!snapshot?.industryEditionSelection.entryVisible) return null;
  return (
    <SettingsGroup>
      <SettingsRow title={t('modes.title')} text={t('modes.heading')}>
        <Editions snapshot={snapshot} isSetting />
      </SettingsRow>
    </SettingsGroup>
  );
}
