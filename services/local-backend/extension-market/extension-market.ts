import path from 'node:path';
import * as z from 'zod';
import {
  marketPrefix,
  pluginsPath,
  skillVersionsPath,
  uploadCredentialsPath,
} from '#shared/extension-market/paths.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { HubCatalog, HubItem } from '../skill-hub/hub-catalog.ts';
import { categories, toPluginItem, toSkillItem } from './hub-items.ts';
import {
  findShippedPackages,
  type MarketPackage,
  type PackageKind,
  PackageStore,
} from './package-store.ts';
import { Shares } from './shares.ts';
import { Submissions } from './submissions.ts';
import { Uploads } from './uploads.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
  /** Holds the packages that come with the application. */
  shippedPackages?: string;
}

const notFound = json({ code: 'not_found' }, 404);

/**
 * The public market of skills and plugins. It serves the packages in `resources/market`, those that users add to the
 * folder `market` in the state folder, and submissions.
 */
export class ExtensionMarket {
  readonly #accounts: Options['accounts'];
  readonly #store: PackageStore;
  readonly #uploads = new Uploads(`${marketPrefix}/uploads`);
  readonly #shares: Shares;
  readonly #submissions: Submissions;

  constructor({ accounts, folder, shippedPackages = findShippedPackages('market') }: Options) {
    const packageFolder = path.join(folder, 'market');
    this.#accounts = accounts;
    // What users add themselves replaces what was shipped.
    this.#store = new PackageStore([packageFolder, shippedPackages]);
    const uploads = this.#uploads;
    this.#shares = new Shares({ accounts, folder, uploads });
    const store = this.#store;
    this.#submissions = new Submissions({ accounts, folder, packageFolder, store, uploads });
  }

  /** Finds a package by its id, or by the name that it gives itself. */
  findPackage(kind: PackageKind, name: string): MarketPackage | undefined {
    const toItem = kind === 'skills' ? toSkillItem : toPluginItem;
    return (
      this.#store.find(kind, name) ??
      this.#store.list(kind).find((found) => toItem(found).name === name)
    );
  }

  get catalogs(): HubCatalog[] {
    const detailFields = [
      'readme_content',
      'readme_content_cn',
      'skills',
      'commands',
      'connectors',
    ];
    return [
      this.#createCatalog('skill', 'skills', toSkillItem, []),
      this.#createCatalog('plugin', 'plugins', toPluginItem, detailFields),
      this.#createCatalog('expert_kit', 'plugins', toPluginItem, detailFields),
    ];
  }

  get routes(): Route[] {
    return [
      ...this.#uploads.routes,
      ...this.#shares.routes,
      ...this.#submissions.routes,
      this.#accounts.route('POST', marketPrefix + uploadCredentialsPath, (access) =>
        json(this.#uploads.issue(access)),
      ),
      this.#accounts.route('POST', marketPrefix + skillVersionsPath, (_access, call) =>
        this.#checkVersions(call),
      ),
      this.#accounts.route('GET', `${marketPrefix}${pluginsPath}/:id`, (_access, { params }) => {
        const plugin = this.#store.find('plugins', params.id ?? '');
        return plugin ? json(toPluginItem(plugin)) : notFound;
      }),
      {
        method: 'GET',
        path: `${marketPrefix}/packages/:kind/:id/:file`,
        handle: (call) => this.#serve(call),
      },
    ];
  }

  /** The packages can change at any time, so each request reads them. */
  #createCatalog(
    type: HubCatalog['type'],
    kind: PackageKind,
    toItem: (found: MarketPackage) => HubItem,
    detailFields: readonly string[],
  ): HubCatalog {
    const store = this.#store;
    return {
      type,
      categories,
      detailFields,
      get items() {
        return store.list(kind).map(toItem);
      },
    };
  }

  #checkVersions({ body }: Call): Reply {
    const request = z
      .object({ names: z.array(z.string()).max(100) })
      .safeParse(parseJson(body.toString())).data;
    if (!request) return json({ code: 40_001, message: 'Invalid request' }, 400);
    const known = new Map(
      this.#store.list('skills').map((skill) => {
        const { name, version } = toSkillItem(skill);
        return [name as string, version as string];
      }),
    );
    const found = request.names.filter((name) => known.has(name));
    return json({
      versions: Object.fromEntries(found.map((name) => [name, known.get(name)])),
      not_found: request.names.filter((name) => !known.has(name)),
    });
  }

  /** The address names the digest, so a package that has changed is never served under an old address. */
  #serve({ params }: Call): Reply {
    const { kind, id = '', file } = params;
    const found = (['skills', 'plugins'] satisfies PackageKind[]).find((one) => one === kind);
    const stored = found && this.#store.find(found, id);
    return stored && file === `${stored.sha256}.zip` ? zipArchive(stored.zip) : notFound;
  }
}
