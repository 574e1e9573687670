import path from 'node:path';
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import {
  type AppAuthorization,
  type AuthorizationAction,
  authorizationChangeSchema,
  type OpenPlatformApp,
  openPlatformAppIdSchema,
  openPlatformPaths,
} from '#shared/apps/open-platform.ts';
import { parseJson } from '#shared/json.ts';
import type { PlatformListings } from '../app-market/app-market.ts';
import type { AppRelease, AppReleases } from '../app-market/app-releases.ts';
import { type Call, HttpError, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import { digestOf } from '../extension-market/package-files.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';

const scopeSchema = z.object({
  code: z.string().min(1),
  name: z.string().default(''),
  description: z.string().default(''),
});

/** An application in `open-platform.json`. It has either a package of the marketplace or an address. */
const offeredAppSchema = z
  .object({
    id: openPlatformAppIdSchema,
    /** The id in the manifest of the package. */
    package: z.string().optional(),
    url: z.url().optional(),
    name: z.string().optional(),
    publisher: z.string().default(''),
    description: z.string().default(''),
    iconUrl: z.url().optional(),
    /** What the application asks the user for. */
    scopes: z.array(scopeSchema).default([]),
  })
  .refine((app) => (app.package === undefined) !== (app.url === undefined), {
    message: 'An application has either "package" or "url"',
  });

type OfferedApp = z.infer<typeof offeredAppSchema>;

const decisionSchema = z.object({
  isApproved: z.boolean(),
  granted: z.array(z.string()),
  /** Rises with each decision of the user. */
  count: z.int(),
  lastRequestId: z.string(),
});

/** By identity and application. */
const decisionsSchema = z.record(z.string(), z.record(z.string(), decisionSchema));

interface Options {
  accounts: Pick<Accounts, 'route' | 'signer'>;
  releases: Pick<AppReleases, 'find'>;
  folder: string;
}

const grantMs = 7 * 24 * 60 * 60_000;
const codeSeconds = 5 * 60;

/** Offers applications that ask the user for access to their account, and keeps what the user has allowed. */
export class OpenPlatform {
  readonly #accounts: Options['accounts'];
  readonly #releases: Options['releases'];
  readonly #offered: StateFile<OfferedApp[]>;
  readonly #decisions: StateFile<z.infer<typeof decisionsSchema>>;

  constructor({ accounts, releases, folder }: Options) {
    this.#accounts = accounts;
    this.#releases = releases;
    this.#offered = new StateFile({
      file: path.join(folder, 'open-platform.json'),
      schema: z.array(offeredAppSchema),
      initial: () => [],
    });
    this.#decisions = new StateFile({
      file: path.join(folder, 'open-platform-authorizations.json'),
      schema: decisionsSchema,
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { app, package: archive, authorization, ...changes } = openPlatformPaths;
    return [
      this.#route('GET', app, (offered) => json(this.#describe(offered))),
      this.#route('GET', archive, (offered) => zipArchive(this.#findRelease(offered).archive)),
      this.#route('GET', authorization, (offered, access) => json(this.#read(offered, access))),
      this.#route('POST', changes.approve, (...call) => this.#decide('approve', ...call)),
      this.#route('POST', changes.revoke, (...call) => this.#decide('revoke', ...call)),
      this.#route('POST', changes.launchGrant, (offered, access) => {
        this.#assertComplete(offered, access);
        const expiresAt = new Date(Date.now() + grantMs).toISOString();
        return json({ grant_id: randomUUID(), expires_at: expiresAt });
      }),
      this.#route('POST', changes.authorizationCode, (offered, { identity }) => {
        this.#assertComplete(offered, { identity });
        // The application's service checks the signature with the keys of the sign-in.
        const expiry = Math.floor(Date.now() / 1000) + codeSeconds;
        const claims = { aud: `app:${offered.id}`, sub: identity.userId, exp: expiry };
        return json({ code: this.#accounts.signer.sign(claims), expires_in: codeSeconds });
      }),
    ];
  }

  /** What the marketplace lists for the platform. An application whose package is missing is left out. */
  get listings(): PlatformListings {
    const offered = this.#offered
      .read()
      .filter(
        ({ package: packageId }) => packageId === undefined || this.#releases.find(packageId),
      );
    const items = offered.map((one) => {
      const { app, launch } = this.#describe(one);
      return {
        appId: app.app_id,
        name: app.name,
        summary: app.description,
        iconUrl: app.icon_url ?? null,
        publisher: { name: app.publisher },
        categoryIds: [],
        displayVersion: launch.mode === 'package' ? launch.package_version : null,
        availability: { status: 'available', reasonCode: null },
      };
    });
    return { items, packageIds: offered.flatMap((one) => one.package ?? []) };
  }

  #route(
    method: 'GET' | 'POST',
    createPath: (appId: string) => string,
    respond: (app: OfferedApp, access: Pick<Access, 'identity'>, call: Call) => Reply,
  ): Route {
    return this.#accounts.route(method, createPath(':appId'), (access, call) => {
      const app = this.#offered.read().find(({ id }) => id === call.params.appId);
      return app ? respond(app, access, call) : refuse('app_not_found', 404);
    });
  }

  #findRelease({ package: packageId = '' }: OfferedApp): AppRelease {
    const release = this.#releases.find(packageId);
    if (release) return release;
    throw new HttpError('NOT_FOUND', refuse('app_not_found', 404));
  }

  #describe(offered: OfferedApp): OpenPlatformApp {
    const { id, url, iconUrl, name, publisher, description } = offered;
    const common = { app_id: id, publisher, description, ...(iconUrl && { icon_url: iconUrl }) };
    if (url !== undefined) {
      return { app: { ...common, name: name ?? id }, launch: { mode: 'web', url } };
    }
    const { manifest, rawManifest, archiveSha256 } = this.#findRelease(offered);
    return {
      app: {
        ...common,
        manifest_app_id: manifest.id,
        name: name ?? manifest.name,
        publisher: publisher || manifest.author,
        description: description || manifest.description,
      },
      launch: {
        mode: 'package',
        manifest: JSON.stringify(rawManifest),
        package_version: manifest.version,
        package_sha256: archiveSha256,
      },
    };
  }

  #read({ id, scopes }: OfferedApp, { identity }: Pick<Access, 'identity'>): AppAuthorization {
    const decision = this.#decisions.read()[identity.id]?.[id];
    const codes = scopes.map(({ code }) => code);
    const granted = codes.filter((code) => decision?.granted.includes(code));
    const isComplete = decision?.isApproved === true && granted.length === codes.length;
    const partial = granted.length > 0 ? 'partial' : 'none';
    return {
      authorization_state: isComplete ? 'complete' : partial,
      revision: digestOf(Buffer.from(JSON.stringify([codes, decision?.count ?? 0]))),
      scopes: scopes.map(({ code, ...texts }) => ({
        scope_code: code,
        ...texts,
        granted: granted.includes(code),
      })),
      configured_scopes: codes,
    };
  }

  #decide(
    action: AuthorizationAction,
    offered: OfferedApp,
    access: Pick<Access, 'identity'>,
    { body }: Call,
  ): Reply {
    const change = authorizationChangeSchema.safeParse(parseJson(body.toString())).data;
    if (!change) return refuse('invalid_request_body', 400);
    const { id, scopes } = offered;
    const owner = access.identity.id;
    const { [id]: known, ...others } = this.#decisions.read()[owner] ?? {};
    // The application did not get the answer to its first request.
    if (known?.lastRequestId === change.request_id) return json(this.#read(offered, access));
    if (change.revision !== this.#read(offered, access).revision) {
      return refuse('authorization_conflict', 409);
    }
    const isApproved = action === 'approve';
    const decision = {
      isApproved,
      granted: isApproved ? scopes.map(({ code }) => code) : [],
      count: (known?.count ?? 0) + 1,
      lastRequestId: change.request_id,
    };
    this.#decisions.update((all) => ({ ...all, [owner]: { ...others, [id]: decision } }));
    return json(this.#read(offered, access));
  }

  #assertComplete(offered: OfferedApp, access: Pick<Access, 'identity'>): void {
    if (this.#read(offered, access).authorization_state === 'complete') return;
    throw new HttpError('FORBIDDEN', refuse('authorization_incomplete', 403));
  }
}

function refuse(code: string, status: number): Reply {
  return json({ code }, status);
}
