import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { BulkDeleteThresholdField } from './bulk-delete-threshold-field.tsx';
import { ManagedSwitch } from './managed-switch.tsx';
import { useSecurityCenterTracking } from './security-tracking.ts';
import { useSecuritySettings } from './use-security-settings.ts';

const switches = [
  { field: 'sensitiveDataDetectionEnabled', texts: 'detection', name: 'sensitive_data_detection' },
  { field: 'fileDeleteProtectionEnabled', texts: 'fileDelete', name: 'file_delete_protection' },
  { field: 'bulkDeleteProtectionEnabled', texts: 'bulkDelete', name: 'bulk_delete_protection' },
] as const;

export default function ProtectionsSection() {
  const { settings, update } = useSecuritySettings();
  const tracking = useSecurityCenterTracking();
  if (!settings.isCenterEnabled) return null;
  return (
    <SettingsGroup title={t('securityCenter.settings.title')}>
      {switches.map(({ field, texts, name }) => {
        const title = t(`securityCenter.settings.${texts}.title`);
        return (
          <SettingsRow key={field} title={title} text={t(`securityCenter.settings.${texts}.text`)}>
            <ManagedSwitch
              feature={title}
              label={title}
              isOn={settings[field]}
              isManaged={settings.managed.includes(field)}
              onChange={(isOn) =>
                void tracking.setting(name, settings[field], isOn, () =>
                  update.mutateAsync({ [field]: isOn }),
                )
              }
            />
          </SettingsRow>
        );
      })}
      {settings.bulkDeleteProtectionEnabled && <BulkDeleteThresholdField />}
    </SettingsGroup>
  );
}
