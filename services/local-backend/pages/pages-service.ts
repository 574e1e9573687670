import * as z from 'zod';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { parseJson } from '#shared/json.ts';
import {
  accessModeOf,
  type AccessRights,
  ssoPolicySchema,
  toSsoPolicy,
} from '#shared/pages/access.ts';
import {
  deploymentSchema,
  type Hosting,
  pageCategorySchema,
  type PageRecord,
  pagesServicePath,
  type Publication,
} from '#shared/pages/records.ts';
import { type Call, HttpError, json, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { PageUpload } from './background-publishing.ts';
import { PageSites } from './page-sites.ts';
import { PageStore, type StoredPage } from './page-store.ts';

interface Options {
  accounts: Accounts;
  folder: string;
  /** Returns the port at which this computer reaches the services. */
  findPort: () => number | undefined;
}

interface Request extends Call {
  identityId: string;
}

const defaultAppMode = 'standard';
const hosting: Hosting = { reachableFrom: 'this-computer', dynamicPages: false };
const rights = {
  canAccessControl: true,
  tambloBound: false,
  canPublishPublicly: true,
  supportedModes: ['only_me', 'anyone'],
} satisfies AccessRights;

const workSessionSchema = z.object({ work_session_id: z.string() });
const creationSchema = workSessionSchema.partial().extend({
  page_id: z.string().min(1),
  name: z.string().min(1),
  category: pageCategorySchema,
});

/** Stores static pages and serves them to this computer. It never runs what is uploaded. */
export class PagesService {
  readonly sites: PageSites;
  readonly #accounts: Accounts;
  readonly #store: PageStore;
  readonly #changes = new KeyedMutex();
  readonly #findPort: () => number | undefined;

  constructor({ accounts, folder, findPort }: Options) {
    this.#accounts = accounts;
    this.#findPort = findPort;
    this.#store = new PageStore(folder);
    this.sites = new PageSites({ store: this.#store, signer: accounts.signer });
  }

  get routes(): Route[] {
    const route = (method: Route['method'], path: string, act: (request: Request) => unknown) =>
      this.#accounts.route(method, pagesServicePath + path, async ({ identity }, call) =>
        json({ code: 'ok', data: (await act({ ...call, identityId: identity.id })) ?? null }),
      );
    const find = (request: Request, matches: (page: StoredPage) => boolean) =>
      this.#describe(this.#require(request, matches), request);
    return [
      route('GET', 'hosting', () => hosting),
      route('GET', 'access-context', () => rights),
      // A page keeps the id of its work session, and nothing else about one is needed here.
      route('POST', 'work-sessions', (request) => readBody(request, workSessionSchema)),
      route('GET', 'page', (request) => this.#list(request)),
      route('POST', 'page', (request) => this.#describe(this.#create(request), request)),
      route('GET', 'page/by-page-id/:id', (request) =>
        find(request, (page) => page.pageId === request.params.id),
      ),
      route('GET', 'page/by-session-id/:id', (request) =>
        find(request, (page) => page.workSessionId === request.params.id),
      ),
      route('GET', 'page/:domain', (request) => this.#describe(this.#require(request), request)),
      route('DELETE', 'page/:domain', (request) =>
        this.#change(request, ({ domain }) => this.#store.delete(domain)),
      ),
      route('PUT', 'page/:domain/work-session', (request) =>
        this.#store.update(this.#require(request).domain, {
          workSessionId: readBody(request, workSessionSchema).work_session_id,
        }),
      ),
      route('POST', 'page/:domain/deployments', (request) =>
        this.#change(request, (page) => this.#deploy(page, request)),
      ),
      route('GET', 'page/:domain/sso', (request) => this.#require(request).sso),
      route('PUT', 'page/:domain/sso', (request) => this.#setPolicy(request)),
      route('GET', 'page/:domain/owner-url', (request) => ({
        url: this.sites.ownerAddressOf(this.#require(request), request),
      })),
      route('GET', 'page/:domain/database', () => refuseUnsupported('databases')),
      route('GET', 'custom-hostnames', () => refuseUnsupported('custom hostnames')),
      route('POST', 'custom-hostnames', () => refuseUnsupported('custom hostnames')),
    ];
  }

  /** Publishes the page of a background task, or updates it. Returns its address. */
  async publish(
    identityId: string,
    taskId: string,
    { name, access, files }: PageUpload,
  ): Promise<string> {
    const page =
      this.#store.list().find((one) => one.identityId === identityId && one.pageId === taskId) ??
      this.#store.create({ pageId: taskId, name, identityId, appModeId: defaultAppMode });
    const allow = (accessMode: typeof access): void =>
      this.#store.update(page.domain, { sso: toSsoPolicy({ accessMode, accessMembers: [] }) });
    await this.#changes.run(page.domain, async () => {
      // The user has chosen who may open the new files, not the old ones.
      allow('only_me');
      await this.#store.deploy(this.#store.find(page.domain) ?? page, { name, files });
      allow(access);
    });
    return this.sites.addressAt(this.#findPort(), page);
  }

  #list(request: Request) {
    const { searchParams } = request.url;
    const size = Number(searchParams.get('page_size')) || 100;
    const start = ((Number(searchParams.get('page_number')) || 1) - 1) * size;
    const own = this.#listOwn(request).filter((page) => page.appModeId === appModeOf(request));
    const pages = own.slice(start, start + size).map((page) => this.#describe(page, request));
    return { pages, page_count: own.length };
  }

  #create(request: Request): StoredPage {
    const { page_id: pageId, name, category, work_session_id } = readBody(request, creationSchema);
    if (category === 'dynamic') refuseUnsupported('dynamic pages or databases');
    return (
      this.#listOwn(request).find((page) => page.pageId === pageId) ??
      this.#store.create({
        pageId,
        name,
        identityId: request.identityId,
        appModeId: appModeOf(request),
        workSessionId: work_session_id,
      })
    );
  }

  async #deploy(page: StoredPage, request: Request): Promise<Publication> {
    const { id, version } = await this.#store.deploy(page, readBody(request, deploymentSchema));
    return {
      domain: page.domain,
      version: String(version),
      url: this.sites.addressOf(page, request),
      deploymentId: id,
      reachableFrom: hosting.reachableFrom,
    };
  }

  #setPolicy(request: Request): void {
    const sso = readBody(request, ssoPolicySchema);
    if (!rights.supportedModes.some((mode) => mode === accessModeOf(sso))) {
      refuseUnsupported('sign-in for visitors');
    }
    this.#store.update(this.#require(request).domain, { sso });
  }

  #change<Result>(request: Request, work: (page: StoredPage) => Promise<Result>): Promise<Result> {
    return this.#changes.run(request.params.domain ?? '', () => work(this.#require(request)));
  }

  #describe(page: StoredPage, call: Call): PageRecord {
    const { pageId, domain, name, workSessionId, sso, deployment } = page;
    return {
      page_id: pageId,
      domain,
      name,
      category: 'static',
      work_session_id: workSessionId,
      url: deployment && this.sites.addressOf(page, call),
      published_at: deployment?.publishedAt,
      sso,
    };
  }

  #listOwn({ identityId }: Request): StoredPage[] {
    return this.#store.list().filter((page) => page.identityId === identityId);
  }

  #require(
    request: Request,
    matches = (page: StoredPage) => page.domain === request.params.domain,
  ): StoredPage {
    return this.#listOwn(request).find(matches) ?? refuse(404, 'page-not-found', 'No such page.');
  }
}

function appModeOf({ headers }: Call): string {
  return String(headers['x-nuvikwork-app-mode'] ?? defaultAppMode);
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  const { data } = schema.safeParse(parseJson(body.toString()));
  return data ?? refuse(400, 'invalid-request', 'The request is malformed.');
}

function refuseUnsupported(feature: string): never {
  const message = `The local page service has no ${feature}. It serves static files to this computer only.`;
  return refuse(501, 'page-feature-unsupported', message);
}

function refuse(status: number, code: string, message: string): never {
  throw new HttpError(code, json({ code, message }, status));
}
