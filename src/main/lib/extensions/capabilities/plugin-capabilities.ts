import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityResult,
  type ChangeDescription,
  type ChangeRequest,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { defineCapability } from '#main/lib/capabilities/define-capability.ts';
import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketPlugin, UnifiedPlugin } from '#shared/plugins/plugin-records.ts';
import { describePluginPrograms, listPrograms } from '../plugin-market/plugin-programs.ts';
import { readPluginManifest } from '../plugins/package/manifest.ts';
import type { PluginService } from '../plugins/plugin-service.ts';

type Plugins = Pick<
  PluginService,
  'listAll' | 'scanInstalledPlugins' | 'setPluginEnabledFromConnector' | 'uninstall'
>;

interface Deps {
  plugins: () => Plugins;
  log: CategoryLogger;
}

/** Lets agents see and switch the user's plugins, and remove those that the user has added. */
export class PluginCapabilities implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const shared = {
      title: 'devizovev-connector.plugins.title',
      owner: 'plugins',
      domain: 'resources',
      navigation: {
        type: 'main_view',
        mainView: 'plugins',
        breadcrumb: [{ type: 'i18n', key: 'devizovev-connector.plugins.title' }],
      },
    } as const;
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.plugins',
        description: 'devizovev-connector.plugins.desc',
        actions: { query: () => this.queryAllPlugins(), open: () => succeed('Plugins opened.') },
        examples: { query: '查询我的插件' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.plugins.{folderName}',
        description: 'devizovev-connector.plugins.one.desc',
        describeChange: (request) => this.describeChange(request),
        actions: {
          query: ({ pathParams }) => this.queryPluginDetail(pathParams.folderName!),
          enable: (request) => this.enablePlugin(request),
          disable: ({ pathParams }) => this.togglePlugin(pathParams.folderName!, true),
          remove: ({ pathParams }) => this.removePlugin(pathParams.folderName!),
        },
        examples: { disable: '停用一个插件' },
      }),
    );
  }

  /** Before a plugin is switched on, the user sees what it runs. */
  async describeChange({ action, pathParams, params }: ChangeRequest): Promise<ChangeDescription> {
    const installed = await this.#deps.plugins().scanInstalledPlugins();
    const plugin = installed.find(({ folderName }) => folderName === pathParams.folderName);
    if (!plugin) return {};
    const { name, directory } = plugin;
    if (action !== 'enable') return { name };
    const manifest = await readPluginManifest(directory);
    const programs = listPrograms(await describePluginPrograms(directory, manifest, t));
    return { name, subject: programs, params: { ...params, programs } };
  }

  /** Refuses to switch on other programs than those that the user has seen. */
  async enablePlugin(request: ChangeRequest): Promise<CapabilityResult> {
    const { folderName = '' } = request.pathParams;
    const { subject } = await this.describeChange(request);
    return subject === request.params?.programs
      ? this.togglePlugin(folderName, false)
      : fail(`"${folderName}" was changed while the user was asked. Nothing was done.`);
  }

  async queryAllPlugins(): Promise<CapabilityResult> {
    try {
      const entries = await this.getUnifiedPluginList();
      const count = (isCounted: (entry: (typeof entries)[number]) => boolean): number =>
        entries.filter(isCounted).length;
      return succeed(undefined, {
        plugins: entries.map(({ skills: _skills, commands: _commands, ...entry }) => entry),
        summary: {
          totalCount: entries.length,
          marketCount: count(({ source }) => source === 'market'),
          userCount: count(({ source }) => source === 'user'),
          enabledCount: count(({ enabled }) => enabled),
        },
      });
    } catch (error) {
      return fail(`Failed to query plugins: ${errorMessage(error)}`);
    }
  }

  async queryPluginDetail(folderName: string): Promise<CapabilityResult> {
    try {
      const entries = await this.getUnifiedPluginList();
      const found = entries.find((entry) => entry.folderName === folderName);
      return found ? succeed(undefined, found) : fail(`Plugin not found: "${folderName}"`);
    } catch (error) {
      return fail(`Failed to query plugin: ${errorMessage(error)}`);
    }
  }

  togglePlugin(folderName: string, disabled: boolean): Promise<CapabilityResult> {
    const enabled = !disabled;
    const word = enabled ? 'enabled' : 'disabled';
    const verb = enabled ? 'enable' : 'disable';
    return this.#change(`Plugin ${word}`, `Failed to ${verb} plugin`, folderName, async () => {
      const plugins = this.#deps.plugins();
      const { success } = await plugins.setPluginEnabledFromConnector({ folderName, enabled });
      const data = { folderName, enabled };
      return { success, message: `Plugin "${folderName}" ${word}`, data };
    });
  }

  removePlugin(folderName: string): Promise<CapabilityResult> {
    return this.#change('Plugin removed', 'Failed to remove plugin', folderName, async () => {
      const plugins = this.#deps.plugins();
      const installed = await plugins.scanInstalledPlugins();
      if (!installed.some((plugin) => plugin.folderName === folderName && plugin.isCustom)) {
        return fail(`Plugin not found in user directory: "${folderName}"`);
      }
      await plugins.uninstall({ folderName, source: 'user' });
      return succeed(`Plugin "${folderName}" removed`, { folderName });
    });
  }

  async getUnifiedPluginList() {
    return (await this.#deps.plugins().listAll()).map(toEntry);
  }

  #change(
    done: string,
    failure: string,
    folderName: string,
    work: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    const describe = (message: string): string => `${failure}: ${message}`;
    return reportChange(this.#deps.log, { done, fields: { folderName }, describe }, work);
  }
}

function toEntry(plugin: MarketPlugin | UnifiedPlugin) {
  const { name, folderName, version, description, source, installed } = plugin;
  const { disabled, connectors, skills, commands } = plugin.installed
    ? plugin
    : { disabled: true, connectors: [], skills: [], commands: [] };
  return {
    name,
    folderName,
    version,
    description,
    source,
    enabled: !disabled,
    installed,
    connectors: connectors.map((connector) => ({
      id: connector.id,
      name: connector.name,
      enabled: !connector.disabled,
    })),
    skills,
    commands,
  };
}
