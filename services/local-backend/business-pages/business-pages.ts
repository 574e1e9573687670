import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import { type Call, HttpError, json, languageOf, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import { documentScript, renderPage, suppliesScript } from './page-content.ts';
import { SiteSignIn } from './site-sign-in.ts';

const documentsOrigin = 'https://docs.tamblo.test';
const suppliesOrigin = 'https://www.felto.test';

const documentSchema = z.object({ title: z.string().max(200), text: z.string().max(50_000) });
const newRequestSchema = z.object({
  item: z.string().trim().min(1).max(200),
  quantity: z.int().min(1).max(1000),
});
const contentSchema = z.object({
  documents: z.record(z.string(), documentSchema).default({}),
  requests: z.array(newRequestSchema.extend({ id: z.string() })).default([]),
});
const stateSchema = z.record(z.string(), contentSchema);
const navigationSchema = z.object({ url: z.url() });

type Content = z.infer<typeof contentSchema>;

interface Options {
  accounts: Accounts;
  folder: string;
  /** The built programs stand beside it. */
  agentFolder?: string;
}

/**
 * Two web applications of an organisation, a document editor and a list of requested supplies. Both know the signed-in
 * user and offer tools to the agent.
 */
export class BusinessPages {
  readonly #accounts: Accounts;
  readonly #agentFolder: string;
  readonly signIn: SiteSignIn;
  readonly #state: StateFile<z.infer<typeof stateSchema>>;

  constructor({ accounts, folder, agentFolder = '' }: Options) {
    this.#accounts = accounts;
    this.#agentFolder = agentFolder;
    this.signIn = new SiteSignIn(accounts);
    this.#state = new StateFile({
      file: path.join(folder, 'business-pages.json'),
      schema: stateSchema,
      initial: () => ({}),
    });
  }

  /** The routes by which the application signs the user in. */
  get routes(): Route[] {
    return [
      this.#accounts.route(
        'POST',
        '/api/v1/business-pages/navigation',
        ({ identity }, { body }) => {
          const { url } = readBody(body, navigationSchema);
          if (new URL(url).origin !== documentsOrigin) {
            return json({ code: 'business_page_unknown' }, 422);
          }
          return json({ url: this.signIn.addTicket(url, identity) });
        },
      ),
    ];
  }

  /** The routes of the websites themselves. */
  get siteRoutes(): Route[] {
    const route = (
      origin: string,
      method: Route['method'],
      routePath: string,
      handle: (identity: Identity, call: Call) => Reply,
    ): Route => ({
      method,
      path: routePath,
      origins: [origin],
      handle: (call) => {
        const identity = this.signIn.findIdentity(call);
        if (identity) return handle(identity, call);
        throw new HttpError('UNAUTHORIZED', json({ error: 'signed_out' }, 401));
      },
    });
    const page = (origin: string, pagePath: string, title: 'document' | 'supplies'): Route => ({
      method: 'GET',
      path: pagePath,
      origins: [origin],
      handle: (call) =>
        this.signIn.redeem(call) ??
        renderPage(title, languageOf(call), this.signIn.findIdentity(call)?.name),
    });
    const documentPath = '/i/nodes/:id/content';
    return [
      page(documentsOrigin, '/i/nodes/:id', 'document'),
      page(suppliesOrigin, '/supplies', 'supplies'),
      script(documentsOrigin, '/page.js', documentScript),
      script(suppliesOrigin, '/page.js', suppliesScript),
      ...[documentsOrigin, suppliesOrigin].map((origin) => this.#sdkRoute(origin)),
      route(documentsOrigin, 'GET', documentPath, ({ id, name }, { params, headers }) => {
        const language = headers['accept-language'] ?? 'en';
        const empty = {
          title: translate(language, 'businessPages.newDocument', { name }),
          text: '',
        };
        return json(this.#read(id).documents[params.id!] ?? empty);
      }),
      route(documentsOrigin, 'PUT', documentPath, ({ id }, { params, body }) => {
        const document = readBody(body, documentSchema);
        this.#update(id, (content) => ({
          ...content,
          documents: { ...content.documents, [params.id!]: document },
        }));
        return json(document);
      }),
      route(suppliesOrigin, 'GET', '/supplies/requests', ({ id }) => json(this.#read(id).requests)),
      route(suppliesOrigin, 'POST', '/supplies/requests', ({ id }, { body }) => {
        const added = { ...readBody(body, newRequestSchema), id: randomUUID() };
        this.#update(id, (content) => ({ ...content, requests: [...content.requests, added] }));
        return json(added);
      }),
    ];
  }

  /** Serves the script with which the pages reach the application. */
  #sdkRoute(origin: string): Route {
    return {
      method: 'GET',
      path: '/standard-web-sdk.js',
      origins: [origin],
      handle: async () => {
        const file = path.join(this.#agentFolder, '../page-sdk/standard-web-sdk.js');
        const body = await readFile(file).catch(() => undefined);
        // The pages also work without the application, and before it has been built.
        return body ? { headers: { 'content-type': 'text/javascript' }, body } : { status: 404 };
      },
    };
  }

  #read(identityId: string): Content {
    return this.#state.read()[identityId] ?? { documents: {}, requests: [] };
  }

  #update(identityId: string, change: (content: Content) => Content): void {
    this.#state.update((state) => ({ ...state, [identityId]: change(this.#read(identityId)) }));
  }
}

function readBody<Value>(body: Buffer, schema: z.ZodType<Value>): Value {
  const { data } = schema.safeParse(parseJson(body.toString()));
  if (data !== undefined) return data;
  throw new HttpError('INVALID_REQUEST', json({ error: 'invalid_request' }, 400));
}

function script(origin: string, scriptPath: string, source: string): Route {
  const headers = { 'content-type': 'text/javascript', 'cache-control': 'no-store' };
  return {
    method: 'GET',
    path: scriptPath,
    origins: [origin],
    handle: () => ({ headers, body: source }),
  };
}
