import { randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import * as z from 'zod';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { fromDuxoArtifact } from '#shared/artifact-space/items.ts';
import { compareArtifacts, matchesArtifactRequest } from '#shared/artifact-space/list-rules.ts';
import {
  artifactApiPrefix,
  listRequestSchema,
  wireReferenceSchema,
} from '#shared/artifact-space/records.ts';
import { type Call, json, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import {
  digestFile,
  FileCatalogue,
  isWorkspaceFile,
  type PersonalState,
  readJson,
  refusal,
  type StoredFile,
  toArtifactRecord,
  toFileRecord,
} from './file-catalogue.ts';
import { UploadSessions } from './upload-sessions.ts';

const presignedLifetimeMs = 10 * 60_000;
const maxThumbnailPixels = 50_000_000;
const resourcesSchema = z.object({ resources: z.array(wireReferenceSchema).max(1000) });
const sortFields: Partial<Record<string, string>> = {
  last_accessed_at: 'lastOpenedAt',
  created_at: 'createdAt',
  size: 'size',
};

/** Background tasks reach the store below the prefix of their own API. */
const prefixes = [artifactApiPrefix, `/api${artifactApiPrefix}`];

type Handler = (catalogue: FileCatalogue, call: Call) => unknown;

/** Stores the files that users upload in the state folder, and lists them as artifacts. */
export class FileStoreService {
  readonly #accounts: Accounts;
  readonly #folder: string;
  readonly #uploads: UploadSessions;
  readonly #presigned = new Map<string, { catalogue: FileCatalogue; blob: string }>();

  constructor({ accounts, folder }: { accounts: Accounts; folder: string }) {
    this.#accounts = accounts;
    this.#folder = folder;
    this.#uploads = new UploadSessions(folder);
  }

  get routes(): Route[] {
    const route = (method: Route['method'], path: string, handle: Handler): Route[] =>
      prefixes.map((prefix) =>
        this.#accounts.route(method, `${prefix}${path}`, async ({ identity }, call) =>
          json(await handle(new FileCatalogue(this.#folder, identity.id), call)),
        ),
      );
    const uploads = this.#uploads;
    const artifact = '/artifacts/duxo_file/:id';
    return [
      route('GET', '/artifacts', list),
      route('GET', artifact, (catalogue, { params }) =>
        toArtifactRecord(catalogue.require('id', params.id)),
      ),
      route('DELETE', artifact, remove),
      route('PUT', '/artifacts/:type/:id/favorite', (catalogue, call) => {
        const { is_favorited: isFavorite } = readJson(
          call,
          z.object({ is_favorited: z.boolean() }),
        );
        return update(catalogue, call, {
          favorited_at: isFavorite ? new Date().toISOString() : null,
        });
      }),
      route('PUT', '/artifacts/:type/:id/access', (catalogue, call) =>
        update(catalogue, call, { last_accessed_at: new Date().toISOString() }),
      ),
      route('POST', '/artifacts/favorites/batch-get', listStates),
      route('POST', '/artifacts/accesses/batch-get', listStates),
      route('POST', '/artifacts/thumbnails/batch', (catalogue, call) =>
        listThumbnails(catalogue, call, true),
      ),
      route('POST', '/artifacts/thumbnails/batch-get', (catalogue, call) =>
        listThumbnails(catalogue, call, false),
      ),
      // There are no sample files, and nobody else can reach this computer's store.
      route('POST', '/artifacts/presets', () => ({ created: false })),
      route('GET', '/shares', () => ({
        available_visibilities: [],
        can_manage_scope: false,
        special_permissions_supported: false,
        special_permission: false,
      })),
      route('GET', '/files/:path', async (catalogue, call) => {
        const storePath = storePathOf(call);
        const file = catalogue.list().find(({ path }) => path === storePath);
        if (!file) throw refusal(404, 'FILE_NOT_FOUND');
        // Anything else only asks for the record.
        const mode = call.url.searchParams.get('mode');
        const wantsContent = mode === 'preview' || mode === 'download';
        return {
          ...toFileRecord(file),
          presigned_url: wantsContent ? this.#presign(catalogue, file, call) : undefined,
          sha256:
            mode === 'download' ? await digestFile(catalogue.pathOfBlob(file.blob)) : undefined,
        };
      }),
      route('GET', '/directories/:path', listDirectory),
      route('POST', '/presign', (catalogue, call) => {
        const { path } = readJson(call, z.object({ path: z.string() }));
        return { url: this.#presign(catalogue, catalogue.require('path', path), call) };
      }),
      route('POST', '/upload', (catalogue, call) => uploads.create(catalogue, call)),
      route('GET', '/upload/:id', (catalogue, call) => uploads.describe(catalogue, call)),
      route('DELETE', '/upload/:id', (catalogue, call) => uploads.drop(catalogue, call)),
      route('PUT', '/upload/:id/chunks/:index', (catalogue, call) =>
        uploads.writeChunk(catalogue, call),
      ),
      route('POST', '/upload/:id/complete', (catalogue, call) => uploads.complete(catalogue, call)),
      {
        method: 'GET',
        path: `${artifactApiPrefix}/content/:token`,
        handle: (call: Call) => this.#serve(call),
      } as const,
    ].flat();
  }

  #presign(catalogue: FileCatalogue, { blob }: StoredFile, { url }: Call): string {
    const token = randomBytes(24).toString('base64url');
    this.#presigned.set(token, { catalogue, blob });
    setTimeout(() => this.#presigned.delete(token), presignedLifetimeMs).unref();
    return `${url.origin}${artifactApiPrefix}/content/${token}`;
  }

  async #serve({ params, response }: Call): Promise<undefined> {
    const grant = this.#presigned.get(params.token ?? '');
    const file = grant?.catalogue.list().find(({ blob }) => blob === grant.blob);
    if (!grant || !file) throw refusal(404, 'RESOURCE_NOT_FOUND');
    response.writeHead(200, {
      'content-type': file.mime_type,
      'content-length': file.size,
      // An uploaded page must not run with the API's origin.
      'content-security-policy': 'sandbox',
      'x-content-type-options': 'nosniff',
    });
    await pipeline(createReadStream(grant.catalogue.pathOfBlob(file.blob)), response);
    return undefined;
  }
}

function list(catalogue: FileCatalogue, { url: { searchParams: query } }: Call) {
  const { data: request } = listRequestSchema.safeParse({
    tab: query.get('favorite_only') === 'true' ? 'favorites' : 'mine',
    query: query.get('q') ?? '',
    categories: query.get('category')?.split(','),
    sortBy: sortFields[query.get('sort_by') ?? ''] ?? 'updatedAt',
    sortOrder: query.get('sort_order') ?? undefined,
  });
  if (!request) throw refusal(400, 'INVALID_REQUEST');
  const matches = catalogue
    .list()
    .filter((file) => !isWorkspaceFile(file))
    .map(toArtifactRecord)
    .map((record) => ({ record, item: fromDuxoArtifact(record) }))
    .filter(({ item }) => matchesArtifactRequest(item, request))
    .sort((a, b) => compareArtifacts(a.item, b.item, request));
  const start = Number(query.get('cursor')) || 0;
  const end = start + (Number(query.get('limit')) || 100);
  const hasMore = end < matches.length;
  return {
    items: matches.slice(start, end).map(({ record }) => record),
    has_more: hasMore,
    next_cursor: hasMore ? String(end) : '',
  };
}

/** Returns the files and folders that are directly in a folder. One without files is empty, not missing. */
function listDirectory(catalogue: FileCatalogue, call: Call) {
  const folder = storePathOf(call).replace(/\/?$/, '/');
  const items = new Map<string, object>();
  for (const file of catalogue.list()) {
    if (!file.path.startsWith(folder)) continue;
    const [name = '', ...rest] = file.path.slice(folder.length).split('/');
    const path = folder + name;
    const subfolder = { path, size: 0, mime_type: 'inode/directory', is_directory: true };
    items.set(path, rest.length > 0 ? subfolder : toFileRecord(file));
  }
  return { path: folder.slice(0, -1) || '/', items: [...items.values()] };
}

/** Clients leave the first slash of a path out, or encode it. */
function storePathOf({ params }: Call): string {
  return `/${params.path?.replace(/^\//, '')}`;
}

function update(catalogue: FileCatalogue, { params }: Call, change: Partial<PersonalState>) {
  const { type, id = '' } = params;
  if (type !== 'page_app')
    return toArtifactRecord(catalogue.save({ ...catalogue.require('id', id), ...change }));
  const states = catalogue.pageStates.update((known) => ({
    ...known,
    [id]: { favorited_at: null, last_accessed_at: null, ...known[id], ...change },
  }));
  return { resource_type: type, resource_id: id, ...describeState(states[id]) };
}

function describeState(state: PersonalState | undefined) {
  return {
    is_favorited: Boolean(state?.favorited_at),
    last_accessed_at: state?.last_accessed_at ?? null,
  };
}

async function remove(catalogue: FileCatalogue, { params }: Call) {
  const file = catalogue.require('id', params.id);
  catalogue.delete(file);
  await Promise.all(
    [catalogue.pathOfBlob(file.blob), thumbnailPath(catalogue, file)].map((path) =>
      rm(path, { force: true }),
    ),
  );
  return { status: 'deleted' };
}

function findRequested(catalogue: FileCatalogue, call: Call) {
  const files = new Map(catalogue.list().map((file) => [file.id, file]));
  return readJson(call, resourcesSchema).resources.map((reference) => ({
    reference,
    file: files.get(reference.resource_id),
  }));
}

function listStates(catalogue: FileCatalogue, call: Call) {
  const pages = catalogue.pageStates.read();
  const items = findRequested(catalogue, call).map(({ reference, file }) => ({
    ...reference,
    ...describeState(file ?? pages[reference.resource_id]),
  }));
  return { items };
}

async function listThumbnails(catalogue: FileCatalogue, call: Call, generate: boolean) {
  const items = findRequested(catalogue, call).map(async ({ reference, file }) => {
    if (!file)
      return {
        ...reference,
        thumbnail: null,
        error: { code: 'RESOURCE_NOT_FOUND', message: 'There is no such file.' },
      };
    const stored = await readFile(thumbnailPath(catalogue, file)).catch(() => undefined);
    const image = stored ?? (generate ? await createThumbnail(catalogue, file) : undefined);
    const missing = generate ? 'unsupported' : 'none';
    const dataUrl = image && `data:image/webp;base64,${image.toString('base64')}`;
    return {
      ...reference,
      thumbnail: {
        status: image ? 'ready' : missing,
        content_revision: String(file.revision),
        data_url: dataUrl,
      },
    };
  });
  return { items: await Promise.all(items) };
}

/** Returns undefined for anything but an intact picture of a bearable size. */
async function createThumbnail(
  catalogue: FileCatalogue,
  file: StoredFile,
): Promise<Buffer | undefined> {
  if (!/^image\/(?:png|jpeg|gif|webp|avif|tiff)$/.test(file.mime_type)) return undefined;
  const drawn = await readPicture('drawPicture', catalogue.pathOfBlob(file.blob), {
    format: 'webp',
    width: 320,
    height: 320,
    maxPixels: maxThumbnailPixels,
  });
  const image = drawn && Buffer.from(drawn.data, 'base64');
  if (image) await writeFile(thumbnailPath(catalogue, file), image, { mode: 0o600 });
  return image;
}

function thumbnailPath(catalogue: FileCatalogue, { blob }: StoredFile): string {
  return `${catalogue.pathOfBlob(blob)}.thumbnail`;
}
