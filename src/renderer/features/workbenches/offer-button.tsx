import { X } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import type { MarketRow } from './market-rows.ts';
import { useInstallWorkbench } from './use-workbenches.ts';

/** Installs or updates a workbench of the market, and shows how far that is. */
export function OfferButton({ row, name }: { row: MarketRow; name: string }) {
  const { installation, cancellation } = useInstallWorkbench(name);
  const { operation, canInstall, canUpdate } = row;
  if (operation) {
    const { taskId, percent, phase } = operation;
    return (
      <span className="flex items-center gap-2">
        <progress
          max={100}
          value={percent}
          aria-label={t('workbenchMarket.progress', { name, percent })}
          className="w-20 accent-accent"
        />
        {phase === 'download' && (
          <IconButton
            icon={X}
            size="small"
            label={t('workbenchMarket.cancel', { name })}
            disabled={cancellation.isPending}
            onClick={() => cancellation.mutate({ taskId })}
          />
        )}
      </span>
    );
  }
  if (!canInstall && !canUpdate) return null;
  const idle = canUpdate ? 'update' : 'available';
  const busy = canUpdate ? 'updating' : 'installing';
  return (
    <InstallButton
      name={name}
      state={installation.isPending ? busy : idle}
      onInstall={() => installation.mutate(row)}
    />
  );
}
