import { randomBytes } from 'node:crypto';
import path from 'node:path';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type Call, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import { categories } from '../extension-market/hub-items.ts';
import {
  findShippedPackages,
  type MarketPackage,
  PackageStore,
} from '../extension-market/package-store.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import {
  isPackageKind,
  listConnectors,
  selectPage,
  toConnectorManifestEntry,
  toManifestEntry,
  toMarketItem,
} from './listings.ts';
import { type OrganisationState, OrganisationStates } from './market-state.ts';
import { OrganisationSubmissions } from './organisation-submissions.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
  /** Holds the packages that come with the application. */
  shippedPackages?: string;
  /** Issues the tickets with which members sign in to the organisation's websites. */
  issueTicket: (identity: Access['identity']) => { ticket: string; expiresInSeconds: number };
}

interface Organisation {
  id: string;
  name: string;
  state: OrganisationState;
  store: PackageStore;
}

type Respond = (organisation: Organisation, call: Call, access: Access) => Reply | Promise<Reply>;

const apiPath = '/api/v1/organizations/current';
const categoriesPath = '/tovu/api/v1/organizations/current/plugins/category/effective';
const packagesPath = '/organisation-market/packages';
const downloadLifetimeMs = 10 * 60_000;
const notFound = json({ code: 'not_found' }, 404);

/**
 * The markets of organisations, each with its own packages, connectors, settings and required resources. Packages are
 * read from `resources/organisation-market` and from `organisations/<id>` in the state folder.
 */
export class OrganisationMarket {
  readonly states: OrganisationStates;
  readonly #options: Options;
  readonly #stores = new Map<string, PackageStore>();
  readonly #downloads = new Map<string, MarketPackage>();
  readonly #submissions: OrganisationSubmissions;

  constructor(options: Options) {
    this.#options = options;
    this.states = new OrganisationStates(options.folder);
    this.#submissions = new OrganisationSubmissions({
      states: this.states,
      packageFolder: (id) => this.#folderOf(id),
    });
  }

  get routes(): Route[] {
    const submissions = this.#submissions;
    return [
      this.#route('GET', '/marketplace-config', ({ state }) => json(state.configuration)),
      this.#route('GET', '/capability-settings', ({ state }) =>
        json({ settings: state.capabilities }),
      ),
      this.#route('GET', '/auto-install-manifest', (organisation) =>
        json(createManifest(organisation)),
      ),
      this.#route('GET', '/connectors', ({ state }, call) => {
        const all = listConnectors(state.connectors, state.submissions);
        const { items: connectors, page: pages } = selectPage(all, call);
        return json({ connectors, pages });
      }),
      this.#route('POST', '/sso-tickets', (_organisation, _call, { identity }) => {
        const { ticket, expiresInSeconds } = this.#options.issueTicket(identity);
        return json({ auth_token: ticket, expires_in: expiresInSeconds });
      }),
      this.#route('GET', categoriesPath, () =>
        json({
          categories: categories.map(({ code, display_name_i18n: names }, index) => ({
            category_id: code,
            name: names?.zh,
            name_en: names?.en,
            sort_order: index,
          })),
        }),
      ),
      ...submissions.uploads.routes,
      this.#route('GET', '/submissions', ({ id }, call, access) =>
        submissions.list(id, access, call),
      ),
      this.#route('GET', '/submissions/:id', ({ id }, call, access) =>
        submissions.get(id, access, call),
      ),
      this.#route('POST', '/submissions/upload-credentials', (_organisation, _call, access) => {
        const credentials = submissions.uploads.issue(access);
        return json({ ...credentials, object_key: credentials.upload_id });
      }),
      this.#route('POST', '/submissions/:type', ({ id }, call, access) =>
        submissions.submit(id, access, call),
      ),
      this.#route('GET', '/:kind', (organisation, call) => listPackages(organisation, call)),
      this.#route('GET', '/:kind/:id/download', ({ store }, call) =>
        this.#issueDownload(store, call),
      ),
      this.#route('POST', '/:kind/:id/downloads', ({ id: organisationId, store }, { params }) => {
        const { kind, id = '' } = params;
        if (!isPackageKind(kind) || !store.find(kind, id)) return notFound;
        const key = `${kind}/${id}`;
        this.states.update(organisationId, ({ downloads }) => ({
          downloads: { ...downloads, [key]: (downloads[key] ?? 0) + 1 },
        }));
        return json({});
      }),
      {
        method: 'GET',
        path: `${packagesPath}/:token`,
        handle: (call) => this.#download(call),
      },
    ];
  }

  /** Adds a route for members. An account without an organisation has no such market. */
  #route(method: Route['method'], routePath: string, respond: Respond): Route {
    const fullPath = routePath === categoriesPath ? routePath : apiPath + routePath;
    return this.#options.accounts.route(method, fullPath, (access, call) => {
      const { organization } = access.identity;
      if (!organization) return json({ code: 'no_organization' }, 403);
      const { id, name } = organization;
      return respond(
        { id, name, state: this.states.read(id), store: this.#storeOf(id) },
        call,
        access,
      );
    });
  }

  #issueDownload(store: PackageStore, { params }: Call): Reply {
    const { kind, id = '' } = params;
    const found = isPackageKind(kind) ? store.find(kind, id) : undefined;
    if (!found) return notFound;
    const token = randomBytes(24).toString('base64url');
    this.#downloads.set(token, found);
    setTimeout(() => this.#downloads.delete(token), downloadLifetimeMs).unref();
    return json({
      download_url: `${serviceOrigins.api}${packagesPath}/${token}`,
      file_hash: found.sha256,
      file_size: found.zip.length,
    });
  }

  #download({ params }: Call): Reply {
    const found = this.#downloads.get(params.token ?? '');
    return found ? zipArchive(found.zip) : json({ code: 'download_expired' }, 403);
  }

  #storeOf(organisationId: string): PackageStore {
    const { shippedPackages = findShippedPackages('organisation-market') } = this.#options;
    let store = this.#stores.get(organisationId);
    // What members submit replaces what was shipped.
    store ??= new PackageStore([this.#folderOf(organisationId), shippedPackages]);
    this.#stores.set(organisationId, store);
    return store;
  }

  #folderOf(organisationId: string): string {
    return path.join(this.#options.folder, 'organisations', organisationId);
  }
}

function listPackages({ id, name, store, state }: Organisation, call: Call): Reply {
  const { kind } = call.params;
  if (!isPackageKind(kind)) return notFound;
  const all = store.list(kind).map((one) => ({
    ...toMarketItem(one),
    install_count: state.downloads[`${kind}/${one.id}`] ?? 0,
  }));
  const { items, page } = selectPage(all, call);
  const collection = {
    collection_id: `${id}-${kind}`,
    collection_name: name,
    collection_name_en: name,
    type: kind,
    items,
  };
  return json({ collections: [collection], page });
}

function createManifest({ state, store }: Organisation): object {
  const { skills, plugins, connectors, entries } = state.required;
  const packages = [
    ...skills.map((id) => store.find('skills', id)),
    ...plugins.map((id) => store.find('plugins', id)),
  ].filter((found) => found !== undefined);
  const required = listConnectors(state.connectors, state.submissions).filter(
    ({ connector_id: id }) => connectors.includes(String(id)),
  );
  return {
    items: [
      ...packages.map(toManifestEntry),
      ...required.map(toConnectorManifestEntry),
      ...entries,
    ],
    lease_seconds: state.lease_seconds,
  };
}
