import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { type HubInstall, hubInstallSchema } from '#shared/skill-hub/connector-records.ts';
import {
  connectorAdmissionsPath,
  hubCategoriesPath,
  hubInstallsPath,
  hubListPath,
  hubResourceTypes,
  marketConfigPath,
} from '#shared/skill-hub/paths.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { HubCatalog, HubItem } from './hub-catalog.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
  catalogs: readonly HubCatalog[];
}

const listQuerySchema = z.object({
  page: z.coerce.number().int().min(1).default(1),
  limit: z.coerce.number().int().min(1).max(500).default(50),
  keyword: z.string().default(''),
  category: z.string().optional(),
  installed: z.enum(['true', 'false']).optional(),
});

const newInstallSchema = z.object({
  resource_type: z.enum(hubResourceTypes),
  resource_id: z.string(),
  resource_origin: z.string().optional(),
  enabled: z.boolean().default(true),
});

const notFound = json({ code: 'not_found' }, 404);
const invalid = json({ code: 'invalid_request' }, 400);

/** Lists the resources of all markets, and remembers which of them each identity has installed. */
export class SkillHub {
  readonly #options: Options;
  readonly #installs: StateFile<Record<string, HubInstall[]>>;

  constructor(options: Options) {
    this.#options = options;
    this.#installs = new StateFile({
      file: path.join(options.folder, 'hub-installs.json'),
      schema: z.record(z.string(), z.array(hubInstallSchema)),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { accounts, catalogs } = this.#options;
    const resource_types = catalogs.map(({ type }) => type);
    return [
      accounts.route('GET', marketConfigPath, () => json({ resource_types })),
      // No organisation restricts the accounts here.
      accounts.route('POST', connectorAdmissionsPath, () => json({ allowed: true })),
      accounts.route('GET', hubCategoriesPath, (_access, call) => this.#listCategories(call)),
      ...catalogs.flatMap((catalog) => [
        accounts.route('GET', hubListPath(catalog.type), (access, call) =>
          this.#listItems(catalog, access, call),
        ),
        accounts.route('GET', `${hubListPath(catalog.type)}/:id`, (_access, { params }) => {
          const item = catalog.items.find(({ id }) => id === params.id);
          return item ? json(item) : notFound;
        }),
      ]),
      accounts.route('GET', hubInstallsPath, (access, call) => this.#listInstalls(access, call)),
      accounts.route('POST', hubInstallsPath, (access, call) => this.#install(access, call)),
      accounts.route('PATCH', `${hubInstallsPath}/:id`, (access, call) =>
        this.#setEnabled(access, call),
      ),
      accounts.route('DELETE', `${hubInstallsPath}/:id`, (access, call) =>
        this.#uninstall(access, call),
      ),
    ];
  }

  #listCategories({ url }: Call): Reply {
    const type = url.searchParams.get('extension_type');
    const catalog = this.#options.catalogs.find((each) => each.type === type);
    const { categories = [], items = [] } = catalog ?? {};
    const countItems = (code: string): number =>
      items.filter(({ category }) => category?.code === code).length;
    return json({
      items: categories.map((category) => ({ ...category, item_count: countItems(category.code) })),
    });
  }

  #listItems({ type, items, detailFields }: HubCatalog, access: Access, { url }: Call): Reply {
    const query = listQuerySchema.safeParse(Object.fromEntries(url.searchParams)).data;
    if (!query) return invalid;
    const { page, limit, keyword, category, installed } = query;
    const installedIds = new Set(
      this.#read(access).flatMap((install) =>
        install.resource_type === type ? [install.resource_id] : [],
      ),
    );
    const matching = items.filter(
      (item) =>
        (!category || item.category?.code === category) &&
        (installed === undefined || installedIds.has(item.id) === (installed === 'true')) &&
        matchesKeyword(item, keyword),
    );
    const start = (page - 1) * limit;
    return json({
      items: matching.slice(start, start + limit).map((item) => withoutFields(item, detailFields)),
      pagination: {
        page,
        max_page: Math.ceil(matching.length / limit),
        total: matching.length,
      },
    });
  }

  #listInstalls(access: Access, { url }: Call): Reply {
    const type = url.searchParams.get('resource_type');
    const items = this.#read(access).filter((install) => !type || install.resource_type === type);
    return json({ items });
  }

  #install(access: Access, { body }: Call): Reply {
    const request = newInstallSchema.safeParse(parseJson(body.toString())).data;
    if (!request) return invalid;
    const { resource_type: type, resource_id: id } = request;
    const catalog = this.#options.catalogs.find((each) => each.type === type);
    if (!catalog?.items.some((item) => item.id === id)) return notFound;
    const existing = this.#read(access).find(
      (install) => install.resource_type === type && install.resource_id === id,
    );
    const install = { ...existing, ...request, id: existing?.id ?? randomUUID() };
    this.#change(access, (installs) => [
      ...installs.filter((one) => one.id !== install.id),
      install,
    ]);
    return json(install);
  }

  #setEnabled(access: Access, { body, params }: Call): Reply {
    const change = z.object({ enabled: z.boolean() }).safeParse(parseJson(body.toString())).data;
    if (!change) return invalid;
    const install = this.#read(access).find(({ id }) => id === params.id);
    if (!install) return notFound;
    const changed = { ...install, ...change };
    this.#change(access, (installs) =>
      installs.map((one) => (one.id === install.id ? changed : one)),
    );
    return json(changed);
  }

  #uninstall(access: Access, { params }: Call): Reply {
    this.#change(access, (installs) => installs.filter(({ id }) => id !== params.id));
    return json({});
  }

  #read({ identity }: Access): HubInstall[] {
    return this.#installs.read()[identity.id] ?? [];
  }

  #change({ identity }: Access, change: (installs: HubInstall[]) => HubInstall[]): void {
    this.#installs.update((all) => ({ ...all, [identity.id]: change(all[identity.id] ?? []) }));
  }
}

function matchesKeyword(item: HubItem, keyword: string): boolean {
  const { id, category: _category, ...texts } = item;
  const words = [id, ...Object.values(texts)].filter((value) => typeof value === 'string');
  return words.join('\n').toLowerCase().includes(keyword.trim().toLowerCase());
}

function withoutFields(item: HubItem, fields: readonly string[]): object {
  return Object.fromEntries(Object.entries(item).filter(([name]) => !fields.includes(name)));
}
