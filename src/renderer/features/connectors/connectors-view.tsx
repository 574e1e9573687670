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
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import {
  type EnterpriseEntry,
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
import { ConnectorDialog } from './form/connector-dialog.tsx';
import { ImportDialog } from './import/import-dialog.tsx';
import { InstalledTab } from './installed/installed-tab.tsx';
import { useInstalledConnectors } from './installed/use-installed-connectors.ts';
import { EnterpriseTab } from './market/enterprise-tab.tsx';
import MarketTab from './market/market-tab.tsx';
import { ApiKeyDialog, type ApiKeyPackage } from './parameters/api-key-dialog.tsx';
import { buildConnectorSubTabs, type ConnectorSubTab } from './sub-tabs.ts';

type AddRequest = { kind: 'form' | 'import' | 'tool' } | { kind: 'apiKey'; chosen: ApiKeyPackage };

/** Lets the user find connectors, and manages those that they have. */
export default function ConnectorsView({ view }: { view: MainView<'connectors'> }) {
  const [dialog, setDialog] = useState<AddRequest>();
  const [search, setSearch] = useAddOnSearch();
  const [addedName, setAddedName] = useState<string>();
  const enterprise = useEnterpriseEntry('connector');
  const isAllowed = useConnectorAccess();
  const query = search.trim().toLowerCase();
  const { connectors, tools, error, installedCount } = useInstalledConnectors(query);
  const close = (): void => setDialog(undefined);
  const showAdded = (name?: string): void => {
    close();
    setSearch('');
    setAddedName(name);
    openTab('installed');
  };
  useRequestedSignIn();
  useDetailTracking(view.detail);
  const page = contributionRegistry.list('connectorPages').find(({ id }) => id === view.detail);
  const closeDetail = (): void => {
    mainNavigation.navigate({ type: 'connectors', tab: view.tab });
  };

  const tabs = useConnectorSubTabs({ view, enterprise, isAllowed, installedCount });
  const current = tabs.find(({ id }) => id === view.tab)?.id ?? tabs[0]?.id ?? 'installed';
  const contents = {
    enterprise: <EnterpriseTab label={enterprise.label ?? t('connector.subTabs.enterprise')} />,
    market: <MarketTab />,
    installed: (
      <>
        <InstalledSearch count={connectors?.length} />
        <InstalledTab
          connectors={connectors}
          tools={tools}
          error={error}
          query={query}
          addedName={addedName}
          canSubmit={enterprise.isVisible && enterprise.canSubmit}
          onBrowse={tabs.some(({ id }) => id === 'market') ? () => openTab('market') : undefined}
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
            onChange={openTab}
            tabs={tabs.map((tab) => ({
              ...tab,
              content: tab.id === current ? contents[tab.id] : null,
            }))}
          />
        </div>
      </ExtensionScreen>
      {dialog && <AddDialog dialog={dialog} onClose={close} onSaved={showAdded} />}
      <ConnectorDetailDialog connectorId={page ? undefined : view.detail} onClose={closeDetail} />
    </>
  );
}

/** Offers the ways to add a connector that no market lists. */
function AddButtons({ onOpen }: { onOpen: (request: AddRequest) => void }) {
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

/** Lets the user search their connectors once there are many. */
function InstalledSearch({ count = 0 }: { count?: number }) {
  const [search, setSearch] = useAddOnSearch();
  if (!search && count <= 5) return null;
  return (
    <div className="mb-3">
      <SearchField label={t('connectors.search')} value={search} onChange={setSearch} />
    </div>
  );
}

interface AddDialogProps {
  dialog: AddRequest;
  onClose: () => void;
  onSaved: (name?: string) => void;
}

function AddDialog({ dialog, onClose, onSaved }: AddDialogProps) {
  switch (dialog.kind) {
    case 'form':
      return <ConnectorDialog onClose={onClose} onSaved={onSaved} />;
    case 'import':
      return <ImportDialog onClose={onClose} onSaved={onSaved} />;
    case 'tool':
      return <AddToolDialog onClose={onClose} onAdded={onSaved} />;
    case 'apiKey':
      return <ApiKeyDialog chosen={dialog.chosen} onClose={onClose} onSaved={onSaved} />;
  }
}

function openTab(tab: ConnectorSubTab): void {
  mainNavigation.navigate({ type: 'connectors', tab }, { replace: true });
}

interface SubTabOptions {
  view: MainView<'connectors'>;
  enterprise: EnterpriseEntry;
  isAllowed: ReturnType<typeof useConnectorAccess>;
  installedCount: number;
}

/** Returns the tabs in the order that the organisation wants. If its own comes first, it is opened first. */
function useConnectorSubTabs({ view, enterprise, isAllowed, installedCount }: SubTabOptions) {
  const tabs = buildConnectorSubTabs({
    showEnterprise: enterprise.isVisible && isAllowed('enterprise'),
    showMarket: enterprise.isMarketVisible && isAllowed('market'),
    enterpriseFirst: enterprise.isFirst,
    enterpriseLabel: enterprise.label,
    installedCount,
  });
  useEnterpriseTabFirst<ConnectorSubTab>({
    enterpriseVisible: tabs.some(({ id }) => id === 'enterprise'),
    serverPriorityEnabled: enterprise.isFirst,
    enterpriseTab: 'enterprise',
    settledRef: useSettledRef(view.detail !== undefined || view.tab !== undefined),
    setActiveTab: openTab,
  });
  return tabs;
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
