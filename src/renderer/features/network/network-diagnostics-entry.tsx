import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { NetworkCheckDialog } from '#renderer/platform/network-check/network-check-dialog.tsx';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

export function NetworkDiagnosticsEntry({ compact = false }: { compact?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <SettingsRow
      title={t('networkDiagnostics.entryTitle')}
      text={compact ? undefined : t('networkDiagnostics.entryDescription')}
    >
      <Button onClick={() => setIsOpen(true)}>{t('networkDiagnostics.entryButton')}</Button>
      {isOpen && <NetworkCheckDialog onClose={() => setIsOpen(false)} />}
    </SettingsRow>
  );
}
