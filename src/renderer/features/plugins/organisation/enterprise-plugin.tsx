import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  completeEnterpriseItem,
  usePresentEnterpriseItem,
} from '#renderer/platform/market/enterprise-item.ts';
import { extensionFailures } from '#renderer/platform/market/extension-failures.ts';
import { InstalledPluginPage } from '../detail/installed-plugin.tsx';
import { OfferedConnectors, PluginDetail } from '../detail/plugin-detail.tsx';
import type { PluginDocuments } from '../detail/plugin-documents.tsx';
import { useInstalledPlugins } from '../use-plugins.ts';
import { EnterprisePluginButton } from './enterprise-plugins.tsx';

interface EnterprisePluginProps {
  id: string;
  onBack: () => void;
}

/** Describes a plugin of the organisation's market. Once it is installed, the user can use it here. */
export function EnterprisePlugin({ id, onBack }: EnterprisePluginProps) {
  const { marketplace } = useRpc();
  const present = usePresentEnterpriseItem();
  const detail = useQuery(marketplace.getEnterprisePluginDetail.queryOptions({ item: { id } }));
  const documents = useMemo((): PluginDocuments => {
    const readFile = async (path: string): Promise<string> => {
      const target = { item: { id }, path };
      return (await marketplace.getEnterprisePluginFileContent.query(target)).content;
    };
    return { id: `enterprise ${id}`, readFile };
  }, [marketplace, id]);
  const { displayName, name = '', version, connectors = [] } = detail.data ?? {};
  const item = detail.data && completeEnterpriseItem(detail.data.item, displayName ?? name);
  const shown = item && present(item);
  const installed = useInstalledPlugins().find(
    (plugin) => plugin.enterpriseSource?.pluginId === id,
  );
  if (installed) return <InstalledPluginPage id={installed.folderName} onBack={onBack} />;
  return (
    <PluginDetail
      title={shown?.title ?? ''}
      description={shown?.text ?? ''}
      iconUrl={item?.iconUrl}
      facts={[
        t('skills.detail.providedByEnterprise'),
        version && t('skills.detail.version', { version }),
      ]}
      contents={detail.data}
      documents={documents}
      connectors={<OfferedConnectors connectors={connectors} />}
      status={
        <>
          {detail.isPending && <SkeletonLines label={t('design.loading')} />}
          {detail.isError && (
            <ErrorState
              error={detail.error}
              texts={extensionFailures}
              onRetry={() => void detail.refetch()}
            />
          )}
        </>
      }
      onBack={onBack}
      actions={item && <EnterprisePluginButton item={item} isPrimary />}
    />
  );
}
