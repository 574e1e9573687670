import { featureOrigins } from '#shared/profile/origins.ts';
import type { HubCategory } from '#shared/skill-hub/connector-records.ts';
import { hubListPath, staticConnectorPath } from '#shared/skill-hub/paths.ts';
import { catalogFiles } from '#shared/skill-hub/static-catalog.ts';
import { type Call, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import { findShippedPackages, PackageStore } from '../extension-market/package-store.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { HubCatalog } from '../skill-hub/hub-catalog.ts';
import connectorsFile from './connectors.json' with { type: 'json' };
import {
  type HubConnector,
  toCatalogConnector,
  toHubConnector,
  withToolArchive,
} from './hub-connector.ts';
import { type ConnectorList, connectorListSchema } from './listed-connector.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  /** Returns connectors that the user has configured, in the given category. They can change at any time. */
  listConfigured?: (category: HubCategory) => HubConnector[];
}

const notFound = json({ code: 'not_found' }, 404);
const toolsPath = `${staticConnectorPath}/tools`;

/**
 * Lists publicly known connectors from `connectors.json`, at the hub and as a static catalogue. The back end only
 * describes them: the application connects to each by itself. It also serves the command-line tools in
 * `resources/market/tools`.
 */
export class ConnectorMarket {
  readonly #accounts: Pick<Accounts, 'route'>;
  readonly #list: ConnectorList;
  readonly #listed: HubConnector[];
  readonly #tools = new PackageStore([findShippedPackages('market')]);
  readonly #listConfigured: Options['listConfigured'];

  constructor({ accounts, listConfigured }: Options) {
    this.#accounts = accounts;
    this.#listConfigured = listConfigured;
    this.#list = connectorListSchema.parse(connectorsFile);
    const categories = new Map(this.#categories.map((category) => [category.code, category]));
    this.#listed = this.#list.connectors.map((listed) => {
      const category = categories.get(listed.category);
      if (!category) throw new Error(`Unknown category of ${listed.key}: ${listed.category}`);
      return toHubConnector(listed, category);
    });
  }

  find(key: string): HubConnector | undefined {
    return this.#connectors.find(({ detail }) => [detail.server_key, detail.id].includes(key));
  }

  get catalog(): HubCatalog {
    const listConnectors = () => this.#connectors;
    return {
      type: 'connector',
      categories: this.#categories,
      get items() {
        return listConnectors().map(({ detail }) => detail);
      },
      detailFields: ['readme_content', 'readme_content_cn', 'homepage_url', 'parameters'],
    };
  }

  get routes(): Route[] {
    return [
      this.#accounts.route(
        'GET',
        `${hubListPath('connector')}/:id/install-config`,
        (_access, { params }) => this.#readInstallConfig(params.id),
      ),
      {
        method: 'GET',
        path: `${toolsPath}/:tool/:file`,
        origins: [featureOrigins.contentNetwork],
        handle: (call) => this.#serveTool(call),
      },
      ...this.#createStaticRoutes(),
    ];
  }

  get #connectors(): HubConnector[] {
    const category = this.#categories.find(({ code }) => code === 'tools');
    return category ? this.#listed.concat(this.#listConfigured?.(category) ?? []) : this.#listed;
  }

  get #categories() {
    return this.#list.categories.map(({ code, name, nameZh }) => ({
      code,
      display_name_i18n: { en: name, zh: nameZh },
    }));
  }

  #readInstallConfig(id: string | undefined): Reply {
    const found = this.#connectors.find(({ detail }) => detail.id === id);
    if (!found) return notFound;
    const { installConfig, tool } = found;
    if (tool === undefined) return json(installConfig);
    const archive = this.#tools.find('tools', tool);
    if (!archive) return notFound;
    const { sha256 } = archive;
    const url = `${featureOrigins.contentNetwork}${toolsPath}/${tool}/${sha256}.zip`;
    return json(withToolArchive(installConfig, { url, sha256 }));
  }

  /** The address names the digest, so a tool that has changed is never served under an old address. */
  #serveTool({ params: { tool = '', file } }: Call): Reply {
    const archive = this.#tools.find('tools', tool);
    return archive && file === `${archive.sha256}.zip` ? zipArchive(archive.zip) : notFound;
  }

  #createStaticRoutes(): Route[] {
    const catalog = {
      connectors: this.#list.connectors.flatMap((listed) => toCatalogConnector(listed) ?? []),
    };
    const metadata = { toolDescriptionMaxCharsByServer: {} };
    const files = Object.values(catalogFiles).flatMap((variants) => Object.values(variants));
    const serve = (name: string, document: object): Route => ({
      method: 'GET',
      path: `${staticConnectorPath}/${name}`,
      origins: [featureOrigins.contentNetwork],
      handle: () => json(document),
    });
    return files.flatMap((names) => [
      serve(names.catalog, catalog),
      serve(names.metadata, metadata),
    ]);
  }
}
