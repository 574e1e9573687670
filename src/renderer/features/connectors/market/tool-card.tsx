import { useMutation } from '@tanstack/react-query';
import { SquareTerminal } from 'lucide-react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { cutLine } from '#shared/chat-session/show-approval.ts';
import type { CliConnectorCard } from '#shared/mcp/market.ts';
import { toolFailureText } from '../command-line/use-command-line-tools.ts';

const maxNameLength = 100;

/** Offers a command-line tool of the market. Once installed, it is listed with the user's other tools. */
export function ToolCard({ tool }: { tool: CliConnectorCard }) {
  const localized = useLocalized();
  const { cliConnectors } = useRpc();
  const install = useMutation({
    ...cliConnectors.addFromMarket.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => toast.error(toolFailureText(error)),
  });
  const name = localized(tool.name, tool.name_zh);
  const askAndInstall = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('commandTools.install.title', { name: cutLine(name, maxNameLength) }),
      text: t('commandTools.add.text'),
      action: t('commandTools.add.action'),
    });
    if (isAgreed) install.mutate({ resourceId: tool.marketResourceId });
  };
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
        onInstall={() => void askAndInstall()}
      />
    </MarketCard>
  );
}
