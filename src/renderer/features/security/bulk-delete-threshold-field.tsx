import { useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { maxBulkDeleteThreshold } from '#shared/security/security-center.ts';
import { useSecurityCenterTracking } from './security-tracking.ts';
import { useSecuritySettings } from './use-security-settings.ts';

/** Renders the threshold, which is saved when the field loses the focus. */
export function BulkDeleteThresholdField() {
  const { settings, update } = useSecuritySettings();
  const tracking = useSecurityCenterTracking();
  const [draft, setDraft] = useState<string>();
  const stored = settings.bulkDeleteThreshold;
  const isManaged = settings.managed.includes('bulkDeleteThreshold');
  const title = t('securityCenter.settings.bulkDelete.threshold');

  async function commit(): Promise<void> {
    if (isManaged || update.isPending || draft === undefined) return;
    const value = Number(draft);
    if (Number.isInteger(value) && value >= 1 && value <= maxBulkDeleteThreshold) {
      await tracking.setting('bulk_delete_threshold', stored, value, () =>
        update.mutateAsync({ bulkDeleteThreshold: value }),
      );
    } else {
      toast.error(t('securityCenter.settings.bulkDelete.invalidThreshold'));
    }
    setDraft(undefined);
  }

  return (
    <SettingsRow
      title={title}
      text={isManaged ? t('securityCenter.settings.bulkDelete.managed') : undefined}
    >
      <div className="w-24">
        <TextField
          isLabelHidden
          label={title}
          type="number"
          min={1}
          max={maxBulkDeleteThreshold}
          value={draft ?? stored}
          disabled={isManaged}
          onChange={(event) => setDraft(event.target.value)}
          onBlur={() => void commit()}
          onKeyDown={(event) => event.key === 'Enter' && void commit()}
        />
      </div>
    </SettingsRow>
  );
}
