import { createHmac } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import {
  agentServicePaths,
  type AgentServiceStatus,
  type EnvironmentPackage,
  environmentPackageSchema,
  scriptFingerprintSchema,
  type SearchQuery,
  searchQuerySchema,
  type SearchServer,
  searchServerChangeSchema,
  searchServerSchema,
} from '#shared/agent-services.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { searchOn, type SearchOutcome } from './search-providers.ts';

const maxQueryLength = 70;

const signedScriptSchema = scriptFingerprintSchema.extend({
  /** The start of the three variables' names. */
  prefix: z.string().regex(/^[A-Z][A-Z\d_]*_CLIENT_$/),
  /** The service that the script calls checks the signature with the same secret. */
  secret: z.string().min(16),
});

/** Forwards web searches to each identity's own search server, and serves the listed packages and scripts. */
export class AgentServices {
  readonly #accounts: Pick<Accounts, 'route'>;
  readonly #connections = new Connections();
  readonly #searchServers: StateFile<Record<string, SearchServer | null>>;
  readonly #packages: StateFile<EnvironmentPackage[]>;
  readonly #signedScripts: StateFile<z.infer<typeof signedScriptSchema>[]>;

  constructor({ accounts, folder }: { accounts: Pick<Accounts, 'route'>; folder: string }) {
    this.#accounts = accounts;
    this.#searchServers = new StateFile({
      file: path.join(folder, 'search-servers.json'),
      schema: z.record(z.string(), searchServerSchema.nullable()),
      initial: () => ({}),
    });
    this.#packages = new StateFile({
      file: path.join(folder, 'packages.json'),
      schema: z.array(environmentPackageSchema),
      initial: () => [],
    });
    this.#signedScripts = new StateFile({
      file: path.join(folder, 'signed-scripts.json'),
      schema: z.array(signedScriptSchema),
      initial: () => [],
    });
  }

  get routes(): Route[] {
    const accounts = this.#accounts;
    const { status, searchServer, search, packages, scriptSignature } = agentServicePaths;
    return [
      accounts.route('GET', status, (access) => json(this.#getStatus(access))),
      accounts.route('PUT', searchServer, (access, call) => this.#setSearchServer(access, call)),
      accounts.route('POST', search, (access, call) => this.#search(access, call)),
      accounts.route('GET', packages, (_access, call) => this.#findPackage(call)),
      accounts.route('POST', scriptSignature, (access, call) => this.#signScript(access, call)),
    ];
  }

  #getStatus({ identity }: Access): AgentServiceStatus {
    const server = this.#searchServers.read()[identity.id];
    return {
      search: server ? { provider: server.provider, url: server.url } : null,
      hasPackages: this.#packages.read().length > 0,
      hasSignedScripts: this.#signedScripts.read().length > 0,
    };
  }

  async #setSearchServer({ identity }: Access, call: Call): Promise<Reply> {
    const { server } = readBody(call, searchServerChangeSchema);
    const trial = server && (await this.#searchOn(server, { query: 'test', max_results: 1 }, call));
    if (trial && 'failure' in trial) return json(trial);
    this.#searchServers.update((servers) => ({ ...servers, [identity.id]: server }));
    return json({});
  }

  async #search({ identity }: Access, call: Call): Promise<Reply> {
    const request = readBody(call, searchQuerySchema);
    const server = this.#searchServers.read()[identity.id];
    if (!server) return json({ error: 'search_not_configured' }, 409);
    const query = Array.from(request.query).slice(0, maxQueryLength).join('');
    const outcome = await this.#searchOn(server, { ...request, query }, call);
    return json({ query, provider: server.provider, ...outcome });
  }

  #searchOn(server: SearchServer, query: SearchQuery, call: Call): Promise<SearchOutcome> {
    const fetch = this.#connections.fetchBy(call);
    return searchOn(server, query, { fetch, signal: call.signal });
  }

  #signScript({ identity }: Access, call: Call): Reply {
    const { fingerprint } = readBody(call, scriptFingerprintSchema);
    const script = this.#signedScripts.read().find((entry) => entry.fingerprint === fingerprint);
    if (!script) return json({ variables: null });
    const { prefix, secret } = script;
    const timestamp = String(Math.floor(Date.now() / 1000));
    const signature = createHmac('sha256', secret)
      .update(`${identity.id}\n${timestamp}`)
      .digest('hex');
    const variables = {
      [`${prefix}CALLER`]: identity.id,
      [`${prefix}TIMESTAMP`]: timestamp,
      [`${prefix}SIGNATURE`]: signature,
    };
    return json({ variables });
  }

  #findPackage({ url }: Call): Reply {
    const found = this.#packages.read().find((entry) => {
      const { dependency, platform, arch, version, fileName, sha256 } = entry;
      const fields = { dependency, platform, arch, version, file_name: fileName };
      return Object.entries({ ...fields, checksum_sha256: sha256.toLowerCase() }).every(
        ([name, value]) => (url.searchParams.get(name) ?? value) === value,
      );
    });
    return json({ package: found ?? null });
  }
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  const { data } = schema.safeParse(parseJson(body.toString()));
  if (!data) throw new HttpError('BAD_REQUEST', json({ error: 'invalid_request' }, 400));
  return data;
}
