import { createReadStream } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { parseEnv } from 'node:util';
import * as z from 'zod';
import { readSignedDocument } from '#platform/system/signed-document.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { compareUpgradeVersions, isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import { parseUrl } from '#shared/profile/urls.ts';
import {
  type Release,
  RELEASE_DOCUMENT_NAME,
  releaseDirectory,
  releaseSchema,
} from '#shared/updates/release.ts';
import {
  type DownloadResource,
  NO_UPDATE_SOURCE,
  RELEASE_NOTES_PATH,
  type ReleaseNotes,
  UpgradeAction,
  UpgradeResourceType,
} from '#shared/updates/update-query.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { readFileIfExists } from '../core/private-file.ts';
import type { ModelSettings } from '../models/model-server.ts';
import type { Accounts } from '../sign-in/accounts.ts';

interface Deps extends ModelSettings {
  accounts: Pick<Accounts, 'requireAccess'>;
  /** The key (PEM) of those who publish releases. */
  updatePublicKey?: string;
}

interface FoundRelease {
  release: Release;
  /** Returns the address from which the updater reads the package. */
  addressOf: (file: string) => string;
}

const checkIntervalSeconds = 4 * 60 * 60;
const downloadTimeoutMs = 10_000;
const maxDocumentBytes = 1024 * 1024;

/** The values become part of a path. */
const installationSchema = z.object({
  releaseLine: z.string().regex(/^[\w-][\w.-]*$/),
  platform: z.string().regex(/^\w+$/),
  // The application may add the distribution to the architecture, as in "x64_debian".
  arch: z
    .string()
    .regex(/^[a-z\d]+(?:_|$)/)
    .transform((arch) => arch.split('_')[0] ?? arch),
});
const querySchema = installationSchema.extend({
  current_version: z.string().refine(isValidUpgradeVersion),
});
const notesQuerySchema = installationSchema.extend({ version: z.string() });

/** Offers the releases of the folder or website that `NUVIKWORK_UPDATE_SOURCE` names. */
export class UpdateService {
  readonly #deps: Deps;
  readonly #connections = new Connections();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get routes(): Route[] {
    const route = (method: 'GET' | 'POST', routePath: string, handle: Route['handle']): Route => ({
      method,
      path: routePath,
      origins: [featureOrigins.upgrade],
      handle: (call) => {
        this.#deps.accounts.requireAccess(call);
        return handle(call);
      },
    });
    return [
      route('POST', '/v1/query', (call) => this.#answerQuery(call)),
      route('GET', RELEASE_NOTES_PATH, (call) => this.#sendNotes(call)),
    ];
  }

  async #answerQuery(call: Call): Promise<Reply> {
    const { success, data: installation } = querySchema.safeParse(parseJson(call.body.toString()));
    if (!success) return json({ error: 'invalid_request' }, 400);
    const found = await this.#findRelease(installation, call);
    const nextReqInterval = checkIntervalSeconds * 1000;
    if (!found) {
      const upgradeAction = UpgradeAction.Idle;
      return json({ upgradeAction, resultCode: NO_UPDATE_SOURCE, nextReqInterval });
    }
    const { release } = found;
    const { version, releaseLine, silenceDays = 1, isMandatory = false } = release;
    const upgradeAction = chooseAction(release, installation.current_version);
    const resources = release.packages.map((one): DownloadResource => ({
      resourceType: resourceTypes[one.kind],
      url: found.addressOf(one.file),
      sha512: one.sha512,
      size: one.size,
      targetVersion: one.kind === 'delta' ? (one.fromVersion ?? '') : null,
    }));
    const installer = resources.find(
      ({ resourceType }) => resourceType === UpgradeResourceType.Reinstall,
    );
    return json({
      upgradeAction,
      resultCode: 'ok',
      nextReqInterval,
      upgradeInfo: {
        version,
        resources,
        forceUpgrade: isMandatory,
        updateTips: true,
        silenceDays,
        planRevision: version,
        // The user can load it in the browser, too.
        ...(installer?.url.startsWith('https:') && { reinstallUrl: installer.url }),
        releaseLine,
        ...(release.isRollback && {
          rollbackAction: 'install',
          rollBackInstallVersion: version,
          rollBackInstallResources: resources,
          forceRollback: isMandatory,
        }),
      },
    });
  }

  /** Returns what is new in the newest release. The source keeps no notes of earlier ones. */
  async #sendNotes(call: Call): Promise<Reply> {
    const { success, data } = notesQuerySchema.safeParse(Object.fromEntries(call.url.searchParams));
    if (!success) return json({ error: 'invalid_request' }, 400);
    const { version } = data;
    const release = (await this.#findRelease(data, call))?.release;
    if (release?.version !== version || !release.notes) return json({ error: 'not_found' }, 404);
    const config = Object.fromEntries(
      Object.entries(release.notes).map(([language, text]) => [language, { pages: [text] }]),
    );
    return json({ version, config } satisfies ReleaseNotes);
  }

  /** Returns undefined if no source is set. */
  async #findRelease(
    { releaseLine, platform, arch }: z.infer<typeof installationSchema>,
    call: Call,
  ): Promise<FoundRelease | undefined> {
    const { updatePublicKey = buildValues.updatePublicKey } = this.#deps;
    const source = this.#readSource();
    if (!source || !updatePublicKey) return undefined;
    const addressOf = locate(source, releaseDirectory(releaseLine, platform, arch));
    const fetch = this.#connections.fetchBy(call, maxDocumentBytes);
    const content = await download(addressOf(RELEASE_DOCUMENT_NAME), fetch);
    let document: unknown;
    try {
      document = readSignedDocument(content, updatePublicKey);
    } catch (error) {
      console.error(`Local services: the release in ${source} is refused.`, errorMessage(error));
      refuse(422, 'release_signature_invalid');
    }
    const { success, data: release } = releaseSchema.safeParse(document);
    if (!success) refuse(422, 'release_invalid');
    // A document from the directory of another platform is signed, too.
    const isForInstallation =
      release.releaseLine === releaseLine && release.platform === platform && release.arch === arch;
    if (!isForInstallation) refuse(422, 'release_line_or_platform_mismatch');
    return { release, addressOf };
  }

  #readSource(): string | undefined {
    const { environment, environmentFile } = this.#deps;
    const file = parseEnv(readFileIfExists(environmentFile) ?? '');
    return { ...file, ...environment }.NUVIKWORK_UPDATE_SOURCE?.trim() || undefined;
  }
}

const resourceTypes = {
  full: UpgradeResourceType.Full,
  delta: UpgradeResourceType.Delta,
  installer: UpgradeResourceType.Reinstall,
} as const;

function chooseAction({ version, isRollback }: Release, current: string): UpgradeAction {
  const difference = compareUpgradeVersions(version, current);
  if (difference > 0) return UpgradeAction.Upgrade;
  return difference < 0 && isRollback ? UpgradeAction.Rollback : UpgradeAction.Idle;
}

/** Returns a function that gives the address of a file in a directory of the source. */
function locate(source: string, directory: string): (file: string) => string {
  if (path.isAbsolute(source)) {
    return (file) => pathToFileURL(path.join(source, directory, file)).href;
  }
  const url = parseUrl(source);
  const isPrivate =
    url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname));
  if (!isPrivate) refuse(500, 'update_source_must_be_a_folder_or_use_https');
  const base = `${source.replace(/(?<!\/)\/+$/, '')}/${directory}/`;
  return (file) => new URL(file, base).href;
}

async function download(address: string, fetch: typeof globalThis.fetch): Promise<string> {
  try {
    const url = new URL(address);
    // Others may have put an endless file in the folder.
    if (url.protocol === 'file:')
      return await text(createReadStream(url, { end: maxDocumentBytes }));
    const response = await fetch(url, { signal: AbortSignal.timeout(downloadTimeoutMs) });
    if (!response.ok) throw new Error(`${url.host} returned ${response.status}`);
    return await response.text();
  } catch (error) {
    const reason = errorCode(error) ?? errorMessage(error);
    console.error(`Local services: ${address} cannot be read.`, reason);
    refuse(503, 'update_source_unavailable');
  }
}

function refuse(status: number, error: string): never {
  throw new HttpError('UPDATE_REFUSED', json({ error }, status));
}
