import { useMutation, useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { Ellipsis, FileJson, KeyRound, Plus, SquareTerminal } from 'lucide-react';
import { Suspense, useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { requestedSignInAtom } from '#renderer/platform/connectors/open-connector.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import {
  useEnterpriseEntry,
  useEnterpriseTabFirst,
  useSettledRef,
} from '#renderer/platform/market/enterprise-tab.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { ExtensionIntro } from '#renderer/platform/market/extension-intro.tsx';
import { ExtensionScreen } from '#renderer/platform/market/extension-screen.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import {
  decideLegacyConnectorAccess,
  type LegacyAccessMode,
} from '#shared/mcp/connector-access.ts';
import { ConnectorDetailDialog, useDetailTracking } from './builtin/connector-detail-dialog.tsx';
import { AddToolDialog } from './command-line/add-tool-dialog.tsx';
import { isInstalled, useCommandLineTools } from './command-line/use-command-line-tools.ts';
import { ConnectorDialog } from './form/connector-dialog.tsx';
import { ImportDialog } from './import/import-dialog.tsx';
import { InstalledTab, matchesSearch } from './installed/installed-tab.tsx';
import { useHostedConnectors } from './installed/use-hosted-connectors.ts';
import { EnterpriseTab } from './market/enterprise-tab.tsx';
import MarketTab from './market/market-tab.tsx';
import { ApiKeyDialog, type ApiKeyPackage } from './parameters/api-key-dialog.tsx';
import {
  buildConnectorSubTabs,
  type ConnectorSubTab,
  countInstalledConnectors,
} from './sub-tabs.ts';

type AddDialog = { kind: 'form' | 'import' | 'tool' } | { kind: 'apiKey'; chosen: ApiKeyPackage };

/** Lets the user find connectors, and manages those that they have. */
export default function ConnectorsView({ view }: { view: MainView<'connectors'> }) {
  const [dialog, setDialog] = useState<AddDialog>();
  const [search, setSearch] = useAddOnSearch();
  const [addedName, setAddedName] = useState<string>();
  const { connectors: all, error } = useConnectors();
  const enterprise = useEnterpriseEntry('connector');
  const isAllowed = useConnectorAccess();
  const { mcp } = useRpc();
  const builtin = useQuery(mcp.listNativeConnectorGroups.queryOptions()).data;
  const query = search.trim().toLowerCase();
  const hosted = useHostedConnectors(query);
  const allTools = useCommandLineTools();
  const tools = allTools.filter(({ name, description = '', commands }) =>
    [name, description, ...commands].join('\n').toLowerCase().includes(query),
  );
  const installedTools = tools.filter(isInstalled);
  // A connector that is only a command-line tool is listed as one.
  const connectors = all?.filter(
    ({ name }) => !allTools.some(({ id }) => id === `connectors:${name}`),
  );
  const goTo = (tab: ConnectorSubTab): void => {
    mainNavigation.navigate({ type: 'connectors', tab }, { replace: true });
  };
  const close = (): void => setDialog(undefined);
  const showAdded = (name?: string): void => {
    close();
    setSearch('');
    setAddedName(name);
    goTo('installed');
  };
  useRequestedSignIn();
  useDetailTracking(view.detail);
  const page = contributionRegistry.list('connectorPages').find(({ id }) => id === view.detail);
  const closeDetail = (): void => {
    mainNavigation.navigate({ type: 'connectors', tab: view.tab });
  };

  const tabs = useConnectorSubTabs({
    showEnterprise: enterprise.isVisible && isAllowed('enterprise'),
    showMarket: enterprise.isMarketVisible && isAllowed('market'),
    enterpriseFirst: enterprise.isFirst,
    enterpriseLabel: enterprise.label,
    installedCount: countInstalledConnectors({
      installedCount: (connectors?.length ?? 0) + hosted.length + installedTools.length,
      hasSearch: query !== '',
      connectorItems: [],
      marketServers: [...hosted, ...installedTools],
      userServers: (connectors ?? []).filter((connector) => matchesSearch(connector, query)),
    }),
  });
  useEnterpriseTabFirst<ConnectorSubTab>({
    enterpriseVisible: tabs.some(({ id }) => id === 'enterprise'),
    serverPriorityEnabled: enterprise.isFirst,
    enterpriseTab: 'enterprise',
    settledRef: useSettledRef(view.detail !== undefined || view.tab !== undefined),
    setActiveTab: goTo,
  });
  const current = tabs.find(({ id }) => id === view.tab)?.id ?? tabs[0]?.id ?? 'installed';
  const contents = {
    enterprise: <EnterpriseTab label={enterprise.label ?? t('connector.subTabs.enterprise')} />,
    market: <MarketTab />,
    installed: (
      <>
        {(search || (connectors && connectors.length > 5)) && (
          <div className="mb-3">
            <SearchField label={t('connectors.search')} value={search} onChange={setSearch} />
          </div>
        )}
        <InstalledTab
          connectors={connectors}
          tools={tools}
          error={error}
          query={query}
          addedName={addedName}
          canSubmit={enterprise.isVisible && enterprise.canSubmit}
          onBrowse={tabs.some(({ id }) => id === 'market') ? () => goTo('market') : undefined}
          onOpenBuiltin={(detail) =>
            mainNavigation.navigate({ type: 'connectors', tab: 'installed', detail })
          }
        />
      </>
    ),
  };
  return (
    <>
      <ExtensionScreen kind="connectors">
        {page && (
          <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>
            <page.component onBack={closeDetail} />
          </Suspense>
        )}
        {/* The lists stay mounted behind a connector's page, so that they keep their search. */}
        <div hidden={page !== undefined}>
          <Slot name="extension-page-banner" page="connectors" />
          <ExtensionIntro page="connectors" text={t('connectors.text')}>
            {isAllowed('custom') && enterprise.canUpload && <AddButtons onOpen={setDialog} />}
          </ExtensionIntro>
          <Tabs
            label={t('connectors.title')}
            value={current}
            onChange={goTo}
            tabs={tabs.map((tab) => ({
              ...tab,
              content: tab.id === current ? contents[tab.id] : null,
            }))}
          />
        </div>
      </ExtensionScreen>
      {dialog?.kind === 'form' && <ConnectorDialog onClose={close} onSaved={showAdded} />}
      {dialog?.kind === 'import' && <ImportDialog onClose={close} onSaved={showAdded} />}
      {dialog?.kind === 'tool' && <AddToolDialog onClose={close} onAdded={showAdded} />}
      {dialog?.kind === 'apiKey' && (
        <ApiKeyDialog chosen={dialog.chosen} onClose={close} onSaved={showAdded} />
      )}
      <ConnectorDetailDialog
        connectorId={page ? undefined : view.detail}
        capabilities={builtin?.find(({ id }) => id === view.detail)?.capabilities}
        onClose={closeDetail}
      />
    </>
  );
}

/** Offers the ways to add a connector that no market lists. */
function AddButtons({ onOpen }: { onOpen: (dialog: AddDialog) => void }) {
  const { mcp } = useRpc();
  const choosePackage = useMutation({
    ...mcp.selectApiKeyConnectorPackage.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: (chosen) => chosen && onOpen({ kind: 'apiKey', chosen }),
    onError: (error) => toast.error(connectorFailureText(error)),
  });
  const entries = [
    {
      icon: FileJson,
      label: t('connectors.import'),
      description: t('connectors.import.short'),
      onSelect: () => onOpen({ kind: 'import' }),
    },
    {
      icon: KeyRound,
      label: t('connectors.apiKey'),
      description: t('connectors.apiKey.short'),
      onSelect: () => choosePackage.mutate({}),
    },
    {
      icon: SquareTerminal,
      label: t('commandTools.add'),
      description: t('commandTools.add.short'),
      onSelect: () => onOpen({ kind: 'tool' }),
    },
  ];
  return (
    <div className="flex gap-2">
      <Button icon={Plus} onClick={() => onOpen({ kind: 'form' })}>
        {t('connectors.addOwn')}
      </Button>
      <Menu align="end" entries={entries}>
        <IconButton icon={Ellipsis} label={t('connectors.otherWays')} />
      </Menu>
    </div>
  );
}

/** Presents the sub-tabs in the order that the organisation wants. */
function useConnectorSubTabs(options: Parameters<typeof buildConnectorSubTabs>[0]) {
  return buildConnectorSubTabs(options);
}

/** Returns whether the account may use connectors of a source. Until the answer is there, everything is shown. */
function useConnectorAccess() {
  const { mcp } = useRpc();
  const { data } = useQuery(mcp.getConnectorAccess.queryOptions());
  return (source: 'enterprise' | 'market' | 'custom'): boolean =>
    !data ||
    (!data.blockedSources.includes(source) &&
      decideLegacyConnectorAccess(data.mode as LegacyAccessMode, { source }));
}

/** Starts the sign-in that a market page has asked for when it opened this view. */
function useRequestedSignIn(): void {
  const { mcp } = useRpc();
  const [serverName, setServerName] = useAtom(requestedSignInAtom);
  const start = useEffectEvent((name: string) => {
    setServerName(undefined);
    mcp.startMcpAdaptorAuth
      .mutate({ serverName: name, trigger: 'market_page' })
      .catch((error: unknown) => toast.error(connectorFailureText(error)));
  });
  useEffect(() => {
    if (serverName) start(serverName);
  }, [serverName]);
}
