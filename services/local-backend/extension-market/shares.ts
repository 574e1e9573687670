import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { marketPrefix, pluginLinksPath, skillLinksPath } from '#shared/extension-market/paths.ts';
import { parseJson } from '#shared/json.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type Call, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { digestOf, readFrontmatter, readPluginManifest, readText } from './package-files.ts';
import { readUploadedDocuments } from './uploaded-package.ts';
import type { Uploads } from './uploads.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
  uploads: Uploads;
}

const shareSchema = z.object({
  kind: z.enum(['skill', 'plugin']),
  folderName: z.string(),
  name: z.string(),
  description: z.string(),
  version: z.string(),
  skillId: z.string(),
  /** Describes the content of a plugin, as JSON text. */
  preview: z.string().default(''),
  size: z.number(),
  sha256: z.string(),
  sharerId: z.string(),
  sharerName: z.string(),
  createdAt: z.number(),
  expiresAt: z.number(),
});

type Share = z.infer<typeof shareSchema>;

const requestSchema = z.object({
  upload_id: z.string(),
  folder_name: z.string().regex(/^[^/\\:]{1,128}$/),
  skill_id: z.string().default(''),
  preview_json: z
    .string()
    .max(64 * 1024)
    .default(''),
});

const lifetimeMs = 30 * 24 * 60 * 60_000;

/** Keeps the skills and plugins that users of this computer share with each other by link. */
export class Shares {
  readonly #options: Options;
  readonly #state: StateFile<Record<string, Share>>;

  constructor(options: Options) {
    this.#options = options;
    this.#state = new StateFile({
      file: path.join(options.folder, 'market-shares.json'),
      schema: z.record(z.string(), shareSchema),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    const describe =
      (kind: Share['kind'], toRecord: (id: string, share: Share) => object) =>
      (_access: Access, { url }: Call): Reply => {
        const id = url.searchParams.get('share_id') ?? '';
        const share = this.#find(id);
        if (share?.kind !== kind) return json({ code: 40_401, message: 'Share not found' }, 404);
        return json(toRecord(id, share));
      };
    const links = { skill: skillLinksPath, plugin: pluginLinksPath };
    return [
      accounts.route('GET', marketPrefix + links.skill, describe('skill', toSkillRecord)),
      accounts.route('GET', marketPrefix + links.plugin, describe('plugin', toPluginRecord)),
      ...(['skill', 'plugin'] as const).map((kind) =>
        accounts.route('POST', marketPrefix + links[kind], (access, call) =>
          this.#create(kind, access, call),
        ),
      ),
      {
        method: 'GET',
        path: `${marketPrefix}/shares/:id`,
        handle: (call) => this.#serve(call),
      },
    ];
  }

  async #create(kind: Share['kind'], access: Access, { body }: Call): Promise<Reply> {
    const request = requestSchema.safeParse(parseJson(body.toString())).data;
    const zip = request && this.#options.uploads.take(request.upload_id, access);
    if (!request || !zip) return json({ code: 40_001, message: 'Invalid share' }, 400);
    const files = await readUploadedDocuments(zip);
    const data =
      kind === 'skill' ? readFrontmatter(readText(files, 'SKILL.md')) : readPluginManifest(files);
    if (typeof data.name !== 'string') {
      return json({ code: 40_002, message: `The package is not a ${kind}` }, 400);
    }
    const id = randomUUID();
    const now = Date.now();
    const share: Share = {
      kind,
      folderName: request.folder_name,
      name: data.name,
      description: toText(data.description),
      version: toText(data.version),
      skillId: request.skill_id,
      preview: request.preview_json,
      size: zip.length,
      sha256: digestOf(zip),
      sharerId: access.identity.id,
      sharerName: access.identity.name,
      createdAt: now,
      expiresAt: now + lifetimeMs,
    };
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    writeFileSync(this.#fileOf(id), zip, { mode: 0o600 });
    this.#state.update((shares) => ({ ...shares, [id]: share }));
    return json({
      share_id: id,
      share_url: `nuvikwork://${kind}s?shareId=${id}`,
      expires_at: String(share.expiresAt),
    });
  }

  #serve({ params }: Call): Reply {
    const id = params.id ?? '';
    const share = this.#find(id);
    if (!share || share.expiresAt < Date.now()) return json({ code: 40_401 }, 404);
    return zipArchive(readFileSync(this.#fileOf(id)));
  }

  #find(id: string): Share | undefined {
    const shares = this.#state.read();
    return Object.hasOwn(shares, id) ? shares[id] : undefined;
  }

  get #directory(): string {
    return path.join(this.#options.folder, 'market-shares');
  }

  #fileOf(id: string): string {
    return path.join(this.#directory, `${id}.zip`);
  }
}

function toSkillRecord(id: string, share: Share): object {
  return {
    share_id: id,
    skill_name: share.name,
    folder_name: share.folderName,
    description: share.description,
    author: share.sharerName,
    skill_version: share.version || '0.0.0',
    source_type: share.skillId ? 'marketplace' : 'user',
    skill_id: share.skillId,
    download_url: downloadUrlOf(id),
    file_size: share.size,
    file_hash: share.sha256,
    sharer_id: share.sharerId,
    sharer_name: share.sharerName,
    created_at: share.createdAt,
    expires_at: String(share.expiresAt),
    status: 'active',
  };
}

function toPluginRecord(id: string, share: Share): object {
  return {
    shareId: id,
    extensionType: 'plugin',
    folderName: share.folderName,
    extensionName: share.name,
    extensionVersion: share.version,
    description: share.description,
    sourceType: 'user',
    downloadUrl: downloadUrlOf(id),
    fileSize: share.size,
    fileHash: share.sha256,
    sharerId: share.sharerId,
    sharerName: share.sharerName,
    status: share.expiresAt < Date.now() ? 'expired' : 'active',
    expiresAt: share.expiresAt,
    metadata: { preview_json: share.preview },
  };
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function downloadUrlOf(id: string): string {
  return `${serviceOrigins.api}${marketPrefix}/shares/${id}`;
}
