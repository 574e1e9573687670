import { stat } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { t } from '#main/lib/desktop/language.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type {
  FeaturedMarketIds,
  MarketPluginSelection,
} from '#shared/extension-market/plugin-records.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PluginProgram } from '#shared/plugins/plugin-records.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { PublicConnectorMarketContext } from '../skill-hub/market-context.ts';
import { type PlaceOptions, placePlugin } from '../plugins/install-package.ts';
import { type LocatedPlugin, readMarketPluginId } from '../plugins/installed-plugins.ts';
import { pluginMcpFileName } from '../plugins/package/connectors.ts';
import { readPluginManifest } from '../plugins/package/manifest.ts';
import type { PluginDirectories } from '../plugins/plugin-roots.ts';
import { copyToTrash, type MoveToTrash } from '../skills/replaced-versions.ts';
import type { CloudPlugin } from './cloud-plugin.ts';
import {
  openInstallDiagnostics,
  type PluginInstallDiagnostics,
} from '../install-reports/install-diagnostics.ts';
import {
  type captureKitReport,
  type KitResource,
  noteKitFailureStage,
  observeKitAcquisition,
} from '../install-reports/kit-acquisition.ts';
import {
  haveSameFiles,
  isUnchangedMarketPlugin,
  readChangedServers,
  writeMarketOrigin,
} from './market-origin.ts';
import type { MarketPluginLookup } from './market-plugin-lookup.ts';
import type { PluginMarketServiceImpl } from './plugin-market-service.ts';
import { describePluginPrograms, runsOwnFiles } from './plugin-programs.ts';
import type { RemotePluginPackages } from './remote-packages.ts';

type Industry = Pick<PublicConnectorMarketContext, 'code' | 'isCurrent' | 'assertCurrent'>;

interface Deps extends Pick<PlaceOptions, 'approvals' | 'withSourceWrite'> {
  market: Pick<PluginMarketServiceImpl, 'getDetail'>;
  lookup: MarketPluginLookup;
  packages: RemotePluginPackages;
  directories: Pick<PluginDirectories, 'captureScope' | 'preparePersonalPlugins'>;
  captureContext: (industryCode?: string) => PublicConnectorMarketContext;
  /** Updates the engines and connectors after an installation. */
  announceInstall: () => Promise<void>;
  /** Returns a function that reports the results to the signed-in user's account. */
  captureReport: typeof captureKitReport;
  moveToTrash: MoveToTrash;
  listInstalled: () => Promise<readonly Pick<LocatedPlugin, 'directory' | 'connectors'>[]>;
  /** Asks whether the plugin may run these programs by itself. */
  confirmPrograms: (pluginName: string, programs: readonly PluginProgram[]) => Promise<boolean>;
}

interface InstallOrigin {
  operationId?: string;
  retryOf?: string;
  action?: 'install' | 'update';
  /** Where the user started, for example "kits_page". */
  entry?: string;
  /** The installed folder to update. */
  targetFolderName?: string;
  /** "upgrade" replaces an installed version of the same plugin. */
  conflictStrategy?: 'upgrade' | 'fail';
  /** Set if nobody is there to decide about hooks, because the application itself updates a plugin of its own. */
  isAutomatic?: boolean;
}

export interface RemoteInstallRequest extends InstallOrigin {
  pluginId: string;
  featuredMarketIds?: FeaturedMarketIds;
  requireExactIdentity?: boolean;
  industry?: Industry;
  /** Throw or return false once the user has moved on. */
  assertCurrentScope?: () => void;
  isIdentityCurrent?: () => boolean;
  expectedMarketFolderName?: string;
}

export interface MarketInstallRequest extends InstallOrigin {
  folderName: string;
  industry?: Industry;
  expectedMarketPluginId?: string;
}

interface PluginInstallResult {
  success: true;
  folderName: string;
}

/** Installs and updates plugins of the public market. A failure leaves the old version, or none. */
export class MarketPluginInstalls {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  installSelectedMarket(selection: MarketPluginSelection): Promise<PluginInstallResult> {
    const { marketPluginId, featuredMarketIds, industryCode, operationId, targetFolderName } =
      selection;
    if (featuredMarketIds && !industryCode) throw new Error('Industry selection changed');
    const context = this.#deps.captureContext(industryCode);
    return this.installMarketRemote({
      pluginId: marketPluginId,
      featuredMarketIds,
      operationId,
      targetFolderName,
      ...(targetFolderName === undefined
        ? { action: 'install', entry: 'kits_page' }
        : { action: 'update', entry: 'update' }),
      conflictStrategy: 'upgrade',
      requireExactIdentity: true,
      industry: industryCode ? context : undefined,
      assertCurrentScope: () => context.assertCurrent(),
      isIdentityCurrent: () => context.isIdentityCurrent(),
    });
  }

  installMarketRemote(
    request: RemoteInstallRequest,
    given?: PluginInstallDiagnostics,
  ): Promise<PluginInstallResult> {
    const { pluginId, action = 'install' } = request;
    const resource = { origin: 'installed', id: `kit:market:${pluginId}` } as const;
    return this.#observe(action, resource, () =>
      withDiagnostics(request, pluginId, given, async (diagnostics) => {
        request.assertCurrentScope?.();
        const plugin = await diagnostics.run('source_lookup', () =>
          this.#deps.market.getDetail(pluginId, request.industry, request.featuredMarketIds),
        );
        this.#assertExpected(plugin, request);
        return this.#install(plugin, request, diagnostics);
      }),
    );
  }

  /** Installs from the market or from the local catalogue, whichever lists the plugin. */
  installMarketPluginBySource(
    plugin: CloudPlugin,
    options: InstallOrigin & { industry?: Industry } = {},
    diagnostics?: PluginInstallDiagnostics,
  ): Promise<PluginInstallResult> {
    const { industry, ...origin } = options;
    if (plugin.marketSource !== 'local') {
      return this.installMarketRemote(
        {
          ...origin,
          pluginId: plugin.marketPluginId,
          industry,
          assertCurrentScope: industry?.assertCurrent,
          expectedMarketFolderName: industry && plugin.folderName,
        },
        diagnostics,
      );
    }
    return withDiagnostics(origin, plugin.folderName, diagnostics, (record) =>
      this.#install(plugin, origin, record),
    );
  }

  installMarket(
    request: MarketInstallRequest,
    diagnostics?: PluginInstallDiagnostics,
  ): Promise<PluginInstallResult> {
    return this.#observe('install', { origin: 'installed' }, () =>
      withDiagnostics(request, request.folderName, diagnostics, (record) =>
        this.installMarketWithDiagnostics(request, record),
      ),
    );
  }

  async installMarketWithDiagnostics(
    request: MarketInstallRequest,
    diagnostics: PluginInstallDiagnostics,
  ): Promise<PluginInstallResult> {
    const { folderName, industry, expectedMarketPluginId, ...origin } = request;
    if (!validateFolderName(folderName)) throw new Error('Invalid plugin folder name');
    const plugin = await diagnostics.run('source_lookup', () =>
      this.#deps.lookup.findCloudMarketPluginByFolderName(
        folderName,
        diagnostics,
        industry,
        expectedMarketPluginId,
      ),
    );
    if (!plugin?.marketPluginId) throw new Error(`Market plugin not found: ${folderName}`);
    return this.installMarketPluginBySource(plugin, { ...origin, industry }, diagnostics);
  }

  #observe(
    kind: string,
    resource: KitResource,
    run: () => Promise<PluginInstallResult>,
  ): Promise<PluginInstallResult> {
    const { captureReport } = this.#deps;
    return observeKitAcquisition(kind, 'public_market', resource, run, captureReport);
  }

  #assertExpected(plugin: CloudPlugin, request: RemoteInstallRequest): void {
    const { pluginId, featuredMarketIds, requireExactIdentity, expectedMarketFolderName } = request;
    request.assertCurrentScope?.();
    const ids = [pluginId, featuredMarketIds?.uuid, featuredMarketIds?.externalRef];
    const isOther =
      (requireExactIdentity && !ids.includes(plugin.marketPluginId)) ||
      (expectedMarketFolderName !== undefined && expectedMarketFolderName !== plugin.folderName);
    if (isOther) throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
  }

  /**
   * Asks about what would start by itself: hooks, and the connectors that the user has switched on. An update asks only
   * about what the installed version does not run, and about programs of the plugin itself if its files have changed.
   */
  async #confirmNewPrograms(plugin: CloudPlugin, staged: string, installed: string): Promise<void> {
    const { listInstalled, confirmPrograms } = this.#deps;
    const present = (await listInstalled()).find(({ directory }) => directory === installed);
    const active = (present?.connectors ?? []).flatMap(({ id, disabled }) => (disabled ? [] : id));
    const hasSameFiles = present !== undefined && (await haveSameFiles(staged, installed));
    const known = (await readPrograms(installed, active)).filter(
      (program) => hasSameFiles || !runsOwnFiles(program),
    );
    const added = (await readPrograms(staged, active)).filter(
      (program) => !known.some((each) => isDeepStrictEqual(each, program)),
    );
    if (added.length > 0 && !(await confirmPrograms(plugin.pluginName, added))) {
      throw new CodedError('PLUGIN_INSTALL_DECLINED');
    }
  }

  async #install(
    plugin: CloudPlugin,
    request: InstallOrigin & Pick<RemoteInstallRequest, 'assertCurrentScope' | 'isIdentityCurrent'>,
    diagnostics: PluginInstallDiagnostics,
  ): Promise<PluginInstallResult> {
    const { directories, packages, approvals, withSourceWrite, announceInstall, moveToTrash } =
      this.#deps;
    const { targetFolderName, conflictStrategy = 'upgrade', assertCurrentScope } = request;
    const scope: LocalIdentityScope | undefined = directories.captureScope();
    const { market: root } = await diagnostics.run(
      'prepare',
      () => directories.preparePersonalPlugins(scope),
      { component: 'personal_storage' },
    );
    const folderName = targetFolderName ?? plugin.folderName;
    const installed = path.join(root, folderName);
    await withTemporaryDirectory('market-plugin-', async (directory) => {
      const staged = await diagnostics.run('package_download', () =>
        packages.unpack(plugin, directory),
      );
      assertCurrentScope?.();
      await writeMarketOrigin(staged, plugin.marketPluginId);
      const exists = await isInstalledVersion(installed, plugin, targetFolderName !== undefined);
      if (!request.isAutomatic) await this.#confirmNewPrograms(plugin, staged, installed);
      const replace = exists && conflictStrategy === 'upgrade';
      if (replace && !(await isUnchangedMarketPlugin(installed))) {
        await copyToTrash(installed, moveToTrash, { except: [pluginMcpFileName] });
      }
      await placePlugin(staged, {
        root,
        scope,
        folderName,
        replace,
        readUserServers: exists ? () => readChangedServers(installed) : undefined,
        approvalSource: 'market',
        approvals,
        diagnostics,
        withSourceWrite,
      });
    });
    await packages.removePackages(plugin.marketPluginId);
    if (request.isIdentityCurrent?.() !== false) await announceInstall();
    return { success: true, folderName };
  }
}

async function readPrograms(
  directory: string,
  connectorIds: readonly string[],
): Promise<PluginProgram[]> {
  const manifest = await readPluginManifest(directory).catch(() => undefined);
  return manifest ? describePluginPrograms(directory, manifest, t, connectorIds) : [];
}

/**
 * Returns whether the folder holds an earlier version of the plugin. Throws if it holds another plugin, which an
 * installation must not replace.
 */
async function isInstalledVersion(
  directory: string,
  { marketPluginId, pluginName }: CloudPlugin,
  isUpdate: boolean,
): Promise<boolean> {
  if (!(await stat(directory).catch(() => undefined))) return false;
  const manifest = await readPluginManifest(directory).catch(() => undefined);
  // What is there cannot be used, so the new version repairs it.
  if (!manifest) return true;
  const id = readMarketPluginId(manifest);
  const isSame =
    id === undefined ? isUpdate || manifest.name === pluginName : id === marketPluginId;
  if (!isSame) {
    const message = `Plugin folder conflict: ${path.basename(directory)}`;
    throw new CodedError('PLUGIN_FOLDER_CONFLICT', { message });
  }
  return true;
}

/** Runs the work with the caller's record of the installation, or with one that ends with the work. */
async function withDiagnostics<Result>(
  { operationId = '', retryOf, entry = 'unknown', action = 'install' }: InstallOrigin,
  pluginId: string,
  given: PluginInstallDiagnostics | undefined,
  work: (diagnostics: PluginInstallDiagnostics) => Promise<Result>,
): Promise<Result> {
  if (given) {
    try {
      return await work(given);
    } catch (error) {
      const stage = given.lastFailureStage();
      if (stage !== undefined) noteKitFailureStage(stage, error);
      throw error;
    }
  }
  const diagnostics = openInstallDiagnostics({
    operationId,
    retryOf,
    pluginId,
    source: 'public',
    process: 'main',
    entry,
    action,
  });
  try {
    const result = await work(diagnostics);
    diagnostics.finish();
    return result;
  } catch (error) {
    diagnostics.finish(error);
    throw error;
  }
}
