import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { extensionFailures } from '#renderer/platform/market/extension-failures.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { InstalledPluginPage } from '../detail/installed-plugin.tsx';
import { OfferedConnectors, PluginDetail } from '../detail/plugin-detail.tsx';
import type { PluginDocuments } from '../detail/plugin-documents.tsx';
import { useInstalledPlugins } from '../use-plugins.ts';
import { MarketPluginButton } from './plugin-market.tsx';

interface MarketPluginProps {
  id: string;
  onBack: () => void;
}

/** Describes a plugin of the public market. Once it is installed, the user can set it up and use it here. */
export function MarketPlugin({ id, onBack }: MarketPluginProps) {
  const { plugins } = useRpc();
  const localized = useLocalized();
  const target = { pluginId: id, industryCode: useIndustryCode() };
  const card = useQuery(plugins.getMarketPluginCard.queryOptions(target)).data;
  const installed = useInstalledPlugins().find(
    ({ folderName }) => card?.installed && folderName === card.folderName,
  );
  const preview = useQuery(plugins.getRemoteMarketPreview.queryOptions(target));
  const files = preview.data?.files;
  const documents = useMemo(
    (): PluginDocuments => ({
      id: `market ${id}`,
      readFile: async (path) => files?.[path] ?? '',
    }),
    [id, files],
  );
  if (installed) return <InstalledPluginPage id={installed.folderName} onBack={onBack} />;
  return (
    <PluginDetail
      title={localized(card?.name, card?.nameCn)}
      description={localized(card?.description, card?.descriptionCn)}
      iconUrl={card?.iconUrl}
      facts={[
        card?.author && t('skills.detail.author', { author: card.author }),
        card?.version && t('skills.detail.version', { version: card.version }),
      ]}
      contents={preview.data}
      documents={documents}
      connectors={preview.data && <OfferedConnectors connectors={preview.data.connectors} />}
      status={
        <>
          {preview.isPending && <SkeletonLines label={t('design.loading')} />}
          {preview.isError && (
            <ErrorState
              error={preview.error}
              texts={extensionFailures}
              onRetry={() => void preview.refetch()}
            />
          )}
        </>
      }
      onBack={onBack}
      actions={card && <MarketPluginButton plugin={card} isPrimary />}
    />
  );
}
