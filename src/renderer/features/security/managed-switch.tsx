import { Lock } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface ManagedSwitchProps extends ComponentProps<typeof Switch> {
  /** Names the setting in the notice of the lock. */
  feature: string;
  isManaged: boolean;
}

/** Renders a switch that the organisation may have locked, and then says so. */
export function ManagedSwitch({ feature, isManaged, isDisabled, ...props }: ManagedSwitchProps) {
  const lock = props.isOn ? 'managedForceEnable' : 'managedDisable';
  return (
    <span className="flex items-center gap-3">
      {isManaged && (
        <span className="flex items-center gap-1.5 text-small text-muted">
          <Lock size={12} aria-hidden />
          {t(`securityCenter.settings.${lock}`, { feature })}
        </span>
      )}
      <Switch {...props} isDisabled={isDisabled || isManaged} />
    </span>
  );
}
