import type { ReactNode } from 'react';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { ManagedSwitch } from './managed-switch.tsx';

interface SandboxToggleCardProps {
  checked: boolean;
  disabled?: boolean;
  managed?: boolean;
  /** Withholds the success badge from a sandbox that is switched on but cannot run. */
  isBroken?: boolean;
  onCheckedChange: (checked: boolean) => void;
  ariaLabel?: string;
  children?: ReactNode;
}

export function SandboxToggleCard(props: SandboxToggleCardProps) {
  const {
    checked,
    disabled,
    managed = false,
    isBroken,
    onCheckedChange,
    ariaLabel,
    children,
  } = props;
  const title = t('securityCenter.sandbox.title');
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={t('securityCenter.sandbox.description')}>
        {checked && !isBroken && <Status tone="ok">{t('securityCenter.enabled')}</Status>}
        <ManagedSwitch
          feature={title}
          label={ariaLabel ?? title}
          isOn={checked}
          isDisabled={disabled}
          isManaged={managed}
          onChange={onCheckedChange}
        />
      </SettingsRow>
      {children}
    </SettingsGroup>
  );
}
