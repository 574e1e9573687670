import path from 'node:path';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getPluginApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getClientApprovals } from '#main/lib/permissions/hooks/hooks.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { enterpriseJupaUploadProvider } from '../skill-market/submissions/upload-provider.ts';
import { withPluginRuntimeSourceWrite } from '../plugin-runtime/source-watchers/active-watchers.ts';
import { getPluginDirectories } from '../plugins/plugin-roots.ts';
import { getPluginService } from '../plugins/plugin-service.ts';
import { capturePublicConnectorMarketContext } from '../skill-hub/market-context.ts';
import { fetchNativeExpertKitConnectorRefs } from '../skill-hub/skill-hub-reader.ts';
import { MarketCache } from '../skill-market/cache/market-cache.ts';
import {
  createHubMarketReader,
  createMarketRequestDeps,
  fetchFromMarket,
  getMarketCacheFile,
  getSelectedIndustry,
  getSkillMarket,
} from '../skill-market/skill-market.ts';
import { moveToUserTrash } from '../skill-management/skill-service.ts';
import type { CloudPlugin } from './cloud-plugin.ts';
import { captureKitReport } from '../install-reports/kit-acquisition.ts';
import { MarketPluginCards } from './market-cards.ts';
import { MarketPluginInstalls } from './market-plugin-installs.ts';
import { MarketPluginLookup } from './market-plugin-lookup.ts';
import { PluginApiClientImpl } from './plugin-api-client.ts';
import { PluginMarketServiceImpl } from './plugin-market-service.ts';
import { listPrograms } from './plugin-programs.ts';
import { PluginSelections } from './plugin-selections.ts';
import { PluginShares } from './plugin-shares.ts';
import { RemotePluginPackages } from './remote-packages.ts';
import { RemoteMarketPreviews } from './remote-previews.ts';

export type PluginMarket = ReturnType<typeof createPluginMarket>;

/** Names a JSON file with a catalogue that takes the market's place. Its packages are in the folder beside it. */
const localDataVariable = 'NUVIKWORK_PLUGIN_MARKET_DATA';

let instance: PluginMarket | undefined;

export function getPluginMarket(): PluginMarket {
  if (!instance) {
    instance = createPluginMarket();
    void instance.lookup.initMarketPluginsCache();
  }
  return instance;
}

/** Removes the packages that wait for a decision. */
export async function closePluginMarket(): Promise<void> {
  await instance?.selections.close();
}

function createPluginMarket() {
  const log = createCategoryLogger('PluginMarket');
  const plugins = getPluginService();
  const directories = getPluginDirectories();
  const captureIndustry = capturePublicConnectorMarketContext;
  const getLocalDataFile = () => getServiceEndpoints().readVariable(localDataVariable);
  const placing = {
    approvals: getClientApprovals(),
    withSourceWrite: withPluginRuntimeSourceWrite,
    directories,
    announceInstall: (replacedFolder?: string) => plugins.announceInstall(replacedFolder),
  };

  const api = new PluginApiClientImpl({
    ...createMarketRequestDeps('NuvikWork-PluginMarket/1.0', 'PluginMarket'),
    getBaseUrl: getPluginApiBaseUrl,
    hub: createHubMarketReader(),
    fetchExpertKitConnectorRefs: fetchNativeExpertKitConnectorRefs,
  });
  const market = new PluginMarketServiceImpl({
    api,
    cache: new MarketCache<CloudPlugin>({
      kind: 'plugin',
      getFile: () => getMarketCacheFile('plugins'),
      getAppModeId: () => AppProfile.appModeId,
      idOf: ({ marketPluginId }) => marketPluginId,
      now: Date.now,
      log,
    }),
    getLocalDataFile,
    now: Date.now,
    log,
  });
  const packages = new RemotePluginPackages({
    getUserDataDirectory: getDeviceUserDataDir,
    getLocalPackageDirectory() {
      const file = getLocalDataFile();
      return file && path.dirname(file);
    },
    fetch: fetchFromMarket,
    log,
  });
  const lookup = new MarketPluginLookup({ market, log });
  const selections = new PluginSelections({
    ...placing,
    choose: choosePlugin,
    fetch: fetchFromMarket,
    moveToTrash: moveToUserTrash,
    log,
  });
  return {
    api,
    market,
    lookup,
    packages,
    selections,
    previews: new RemoteMarketPreviews({ market, packages, captureIndustry }),
    installs: new MarketPluginInstalls({
      ...placing,
      market,
      lookup,
      packages,
      captureContext: capturePublicConnectorMarketContext,
      captureReport: captureKitReport,
      moveToTrash: moveToUserTrash,
      listInstalled: () => plugins.scanInstalledPlugins(),
      confirmPrograms,
    }),
    cards: new MarketPluginCards({
      market,
      listCategories: (context) => api.listCategories(context),
      listInstalled: () => plugins.listInstalledUnified(),
      captureIndustry,
      getSelectedIndustry,
    }),
    shares: new PluginShares({
      api: getSkillMarket().api,
      upload: (credentials, zip, fileName) =>
        enterpriseJupaUploadProvider.upload(credentials, zip, fileName),
      directories,
      selections,
    }),
  };
}

async function choosePlugin(kind: 'file' | 'folder'): Promise<string | undefined> {
  const { dialogs, windows } = getShell();
  const filters = kind === 'file' ? [{ name: t('plugins.title'), extensions: ['zip'] }] : undefined;
  const [chosen] = await dialogs.open(windows.focused() ?? null, { kind, filters });
  return chosen;
}

/** Asks the user whether the programs of a plugin may run. */
const confirmPrograms: ConstructorParameters<typeof MarketPluginInstalls>[0]['confirmPrograms'] = (
  name,
  programs,
) =>
  askInDialog({
    title: t('plugins.hooks.title', { name }),
    text: t('plugins.hooks.text'),
    request: { subject: listPrograms(programs) },
    action: t('market.install'),
  });
