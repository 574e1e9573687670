import { useMutation } from '@tanstack/react-query';
import { SquareTerminal } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import type { CliConnectorCard } from '#shared/mcp/market.ts';

/** Offers a command-line tool of the market. Once installed, it is listed with the user's other tools. */
export function ToolCard({ tool }: { tool: CliConnectorCard }) {
  const localized = useLocalized();
  const { cliConnectors } = useRpc();
  const install = useMutation(cliConnectors.addFromMarket.mutationOptions());
  const name = localized(tool.name, tool.name_zh);
  const installed = install.isSuccess ? 'installed' : 'available';
  return (
    <MarketCard
      title={name}
      text={localized(tool.description, tool.description_zh)}
      iconUrl={tool.iconUrl}
      icon={SquareTerminal}
      badge={t('commandTools.title')}
    >
      <InstallButton
        name={name}
        state={install.isPending ? 'installing' : installed}
        onInstall={() => install.mutate({ resourceId: tool.marketResourceId })}
      />
    </MarketCard>
  );
}
