import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { getClientApprovals } from '#main/lib/permissions/hooks/hooks.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { JsonValue } from '#shared/json.ts';
import type { PluginEnterpriseOrigin, PluginToggle } from '#shared/plugins/plugin-records.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { openInstallDiagnostics } from '../install-reports/install-diagnostics.ts';
import { publishPluginCatalogChanged } from './catalog-events.ts';
import { withPluginRuntimeSourceWrite } from '../plugin-runtime/source-watchers/active-watchers.ts';
import { capturePublicConnectorMarketContext } from '../skill-hub/market-context.ts';
import { copyToTrash, type MoveToTrash } from '../skills/replaced-versions.ts';
import { moveToUserTrash } from '../skill-management/skill-service.ts';
import { copyPluginForCustomization } from './fork-plugin.ts';
import { writeIdentityPluginState } from './identity-plugin-state.ts';
import type {
  InstallDiagnostics,
  OpenInstallDiagnostics,
} from '../install-reports/install-operation.ts';
import { installPluginZip, type PlaceOptions } from './install-package.ts';
import type { LocatedPlugin } from './installed-plugins.ts';
import { normalizeManifestsForSdk } from './normalize-manifests.ts';
import { pluginMcpFileName } from './package/connectors.ts';
import { writeCustomizedPluginSetupState } from './origin-metadata.ts';
import { type CatalogDeps, PluginCatalog, toShownSource } from './plugin-catalog.ts';
import { withPluginMutationLock } from './package/plugin-mutation-lock.ts';
import { getPluginDirectories } from './plugin-roots.ts';
import { removePluginDirectory } from './package/remove-plugin-directory.ts';
import { revealPluginFolder } from './reveal-plugin.ts';

type MarketContext = ReturnType<typeof capturePublicConnectorMarketContext>;

interface Deps extends CatalogDeps {
  approvals: Pick<ClientApprovals, 'approvePackageDirectory'>;
  withSourceWrite: PlaceOptions['withSourceWrite'];
  /** Receives the organisation's plugins that are imported without a destination. */
  deviceDirectory: () => string;
  captureMarket: (industryCode: string) => MarketContext;
  openDiagnostics?: OpenInstallDiagnostics;
  showInFolder: (directory: string) => Promise<void>;
  publishChange: (reason: string) => Promise<void>;
  moveToTrash: MoveToTrash;
}

interface ZipImport {
  zip: string | Buffer;
  destinationRoot?: string;
  enterpriseSource?: PluginEnterpriseOrigin;
  /** Updates an installed plugin of the same name. Without it that is an error. */
  replace?: boolean;
  diagnostics?: InstallDiagnostics;
}

/** Lists, switches, copies, imports and removes the plugins of the signed-in identity. */
export class PluginService extends PluginCatalog {
  readonly #deps: Deps;
  readonly #forks = new SingleFlight<string, string>();
  #assertMayRemove: (folderName: string) => void = () => {};

  constructor(deps: Deps) {
    super(deps);
    this.#deps = deps;
  }

  /** Prepares the manifests of the installed plugins for the engines. */
  async normalizeInstalledPluginManifestsForSdk(): Promise<void> {
    const { directories, log } = this.#deps;
    await normalizeManifestsForSdk(await directories.preparePersonalPlugins(), log);
  }

  /** Switches a plugin on or off. A market page that was made for one industry may only switch on. */
  async toggle(input: PluginToggle): Promise<void> {
    const { folderName, disabled, source, marketPluginId, industryCode, operationId } = input;
    const { directories, captureMarket, openDiagnostics } = this.#deps;
    if (industryCode !== undefined && (!marketPluginId || source !== 'market' || disabled)) {
      throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
    }
    const market = industryCode === undefined ? undefined : captureMarket(industryCode);
    const diagnostics =
      operationId === undefined
        ? undefined
        : openDiagnostics?.({
            operationId,
            pluginId: folderName,
            source: 'public',
            process: 'main',
            entry: 'kits_page',
            action: 'install',
          });
    try {
      const endStage = diagnostics?.startStage('prepare', { component: 'personal_storage' });
      await directories.preparePersonalPlugins();
      endStage?.();
      market?.assertCurrent();
      await this.#setDisabled(input, market);
      diagnostics?.finish();
    } catch (error) {
      diagnostics?.finish(error);
      throw error;
    }
  }

  async setPluginEnabledFromConnector({
    folderName,
    enabled,
  }: {
    folderName: string;
    enabled: boolean;
  }): Promise<{ success: true }> {
    await this.#setDisabled({ folderName, disabled: !enabled });
    return { success: true };
  }

  /** Makes a copy that the user can change. Concurrent calls for the same plugin share one copy. */
  forkPlugin(
    { folderName, setupState }: { folderName: string; setupState?: JsonValue },
    industry?: MarketContext,
  ): Promise<string> {
    const scope = this.#deps.directories.captureScope();
    const key = JSON.stringify([scope, folderName, industry?.cacheKey]);
    return this.#forks.run(key, async () => {
      const plugin = await this.#require({ folderName });
      industry?.assertCurrent();
      const copy = await copyPluginForCustomization(plugin, {
        ...this.#placeOptions(scope),
        root: (await this.#deps.directories.preparePersonalPlugins(scope)).custom,
        displayName: plugin.name,
        setupState,
      });
      await this.#announce('plugin-forked');
      return copy;
    });
  }

  /** Stores how far the user has set up a customised copy. */
  async setCustomizedSetupState(folderName: string, state: JsonValue): Promise<void> {
    const { directory } = await this.#require({ folderName, source: 'user' });
    await withPluginMutationLock(directory, () =>
      writeCustomizedPluginSetupState(directory, state),
    );
  }

  /** Installs a zipped plugin and returns its folder name. */
  async importZip(input: ZipImport): Promise<string> {
    const { zip, enterpriseSource, replace = false, diagnostics } = input;
    const { directories, deviceDirectory } = this.#deps;
    const scope = directories.captureScope();
    const root =
      input.destinationRoot ??
      (enterpriseSource
        ? deviceDirectory()
        : (await directories.preparePersonalPlugins(scope)).custom);
    const folderName = await installPluginZip(zip, {
      ...this.#placeOptions(scope),
      root,
      replace,
      enterpriseSource,
      diagnostics,
      approvalSource: enterpriseSource ? 'enterprise' : 'manual_config',
    });
    await this.#announce('plugin-installed', replace && !enterpriseSource ? folderName : undefined);
    return folderName;
  }

  /** Lets organisations keep the plugins that they require. The check throws for such a plugin. */
  attachRemovalCheck(assertMayRemove: (folderName: string) => void): Dispose {
    this.#assertMayRemove = assertMayRemove;
    return () => {
      if (this.#assertMayRemove === assertMayRemove) this.#assertMayRemove = () => {};
    };
  }

  /** Removes a plugin. What the user has made or customised goes to the trash, but not the keys of its connectors. */
  async uninstall(target: { folderName: string; source?: string }): Promise<{ success: true }> {
    const scope = this.#deps.directories.captureScope();
    const { directory, source } = await this.#require(target);
    if (source === 'enterprise') this.#assertMayRemove(target.folderName);
    const { withSourceWrite, moveToTrash } = this.#deps;
    await withSourceWrite(path.dirname(directory), async () => {
      if (scope) assertLocalIdentityScope(scope);
      if (toShownSource(source) === 'user') {
        await copyToTrash(directory, moveToTrash, { except: [pluginMcpFileName] });
      }
      await removePluginDirectory(directory);
    });
    const { folderName } = target;
    // A plugin that is installed again starts switched on.
    await writeIdentityPluginState(
      path.dirname(directory),
      scope?.identityKey ?? '',
      folderName,
      false,
    );
    this.#deps.log.info('Uninstalled plugin', { folderName, source });
    const remaining = await this.listInstalled();
    // The user may have a plugin of the same name from another source.
    const isGone = !remaining.some((plugin) => plugin.folderName === folderName);
    await this.#announce('plugin-uninstalled', isGone ? folderName : undefined);
    return { success: true };
  }

  /**
   * Updates the engines and connectors after an installation. Nobody vouches that a package from disk has the author of
   * the one that it replaces, so the user's keys and choices for the connectors of `replacedFolder` are forgotten.
   */
  announceInstall(replacedFolder?: string): Promise<void> {
    return this.#announce('plugin-installed', replacedFolder);
  }

  revealInstalledPluginFolder({ folderName }: { folderName: string }): Promise<void> {
    const { directories, showInFolder } = this.#deps;
    return revealPluginFolder(folderName, { directories, showInFolder });
  }

  async #setDisabled(
    target: { folderName: string; source?: string; disabled: boolean; marketPluginId?: string },
    market?: MarketContext,
  ): Promise<void> {
    const scope = this.#deps.directories.captureScope();
    const { directory, dovriMarket } = await this.#require(target);
    if (market && dovriMarket?.pluginId !== target.marketPluginId) {
      throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
    }
    market?.assertCurrent();
    if (scope) assertLocalIdentityScope(scope);
    const identityKey = scope?.identityKey ?? '';
    const { folderName, disabled } = target;
    const root = path.dirname(directory);
    const isChanged = await writeIdentityPluginState(root, identityKey, folderName, disabled);
    if (isChanged) await this.#announce(disabled ? 'plugin-disabled' : 'plugin-enabled');
  }

  async #require(target: { folderName: string; source?: string }): Promise<LocatedPlugin> {
    if (!validateFolderName(target.folderName)) throw new Error('Invalid plugin folder name');
    const plugins = await this.scanInstalledPlugins();
    const plugin = plugins.find(
      ({ folderName, source }) =>
        folderName === target.folderName &&
        (target.source === undefined || toShownSource(source) === target.source),
    );
    if (!plugin) throw new Error('Plugin directory not found');
    return plugin;
  }

  #placeOptions(scope: LocalIdentityScope | undefined) {
    const { approvals, withSourceWrite } = this.#deps;
    return { scope, approvals, withSourceWrite };
  }

  /** Updates the engines and connectors. A failure of connectors is repaired at their next change or start. */
  async #announce(reason: string, removedFolder?: string): Promise<void> {
    await this.#deps.publishChange(reason);
    try {
      if (removedFolder !== undefined) await this.connectors.forget(removedFolder);
      await this.connectors.synchronize();
    } catch (error) {
      const fields = { reason, error: errorMessage(error) };
      this.#deps.log.warn('Failed to update the connectors of plugins', fields);
    }
  }
}

let service: PluginService | undefined;

export function getPluginService(): PluginService {
  service ??= new PluginService({
    directories: getPluginDirectories(),
    approvals: getClientApprovals(),
    withSourceWrite: withPluginRuntimeSourceWrite,
    deviceDirectory: () => getDeviceDataPath('plugins-custom'),
    captureMarket: capturePublicConnectorMarketContext,
    openDiagnostics: openInstallDiagnostics,
    showInFolder: async (directory) => getShell().app.showInFolder(directory),
    publishChange: publishPluginCatalogChanged,
    moveToTrash: moveToUserTrash,
    log: createCategoryLogger('Plugins'),
  });
  return service;
}
