import { Check } from 'lucide-react';
import { Button } from '../design/button.tsx';
import { t } from '../locale/t.ts';

export type InstallState = 'available' | 'installing' | 'installed' | 'update' | 'updating';

/** Returns the state of an item whose installation is not under way. */
export function installStateOf(item: { installed?: boolean; hasUpdate?: boolean }): InstallState {
  if (item.hasUpdate) return 'update';
  return item.installed ? 'installed' : 'available';
}

interface InstallButtonProps {
  /** The item's name, which tells screen readers one button from the next. */
  name: string;
  state: InstallState;
  /** Installs the item, or updates it. */
  onInstall: () => void;
  isPrimary?: boolean;
}

/** Installs an item of a market, and says so once it is installed. */
export function InstallButton({ name, state, onInstall, isPrimary }: InstallButtonProps) {
  if (state === 'installed') {
    return (
      <span className="flex items-center gap-1 text-small text-muted">
        <Check size={14} aria-hidden />
        {t('market.installed')}
      </span>
    );
  }
  const isUpdate = state === 'update' || state === 'updating';
  return (
    <Button
      size={isPrimary ? 'normal' : 'small'}
      kind={isPrimary ? 'primary' : 'secondary'}
      isBusy={state === 'installing' || state === 'updating'}
      aria-label={t(isUpdate ? 'market.updateNamed' : 'market.installNamed', { name })}
      onClick={onInstall}
    >
      {t(isUpdate ? 'market.update' : 'market.install')}
    </Button>
  );
}
