import {
  createDirectorySchema,
  createDriveLinkSchema,
  deleteDriveEntriesSchema,
  type DriveCollection,
  driveCollectionSchema,
  type DriveDownload,
  type DriveEntry,
  type DrivePage,
  drivePathSchema,
  type DrivePreview,
  importDriveEntrySchema,
  moveDriveEntrySchema,
} from '#shared/spaces/drive.ts';
import { driveFileName, SPACE_DRIVES_PATH } from '#shared/spaces/drive-paths.ts';
import type { Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { SpaceService } from '../spaces/space-service.ts';
import { type DriveCall, requireBody, respond } from './drive-calls.ts';
import { checkOwnVersion, type StoredEntry } from './drive-entries.ts';
import { DriveLinks } from './drive-links.ts';
import { DriveRefusal } from './drive-refusal.ts';
import { describeFile } from './file-kinds.ts';
import { createLinkRoutes } from './link-routes.ts';
import type { SpaceDrive } from './space-drive.ts';
import { cancelUpload, completeUpload, createUpload, describeUpload } from './upload-calls.ts';

const maxPageSize = 1000;

/** Returns the routes of the drives. Membership is checked anew on each request, also of the addresses for bytes. */
export function createDriveRoutes(
  drive: SpaceDrive,
  spaces: SpaceService,
  accounts: Accounts,
): Route[] {
  const links = new DriveLinks(accounts.signer);
  const route = (
    method: Route['method'],
    path: string,
    handle: (request: DriveCall) => unknown,
  ): Route =>
    accounts.route(method, `${SPACE_DRIVES_PATH}/:space/${path}`, ({ identity }, call) =>
      respond((requestId) => {
        const spaceId = call.params.space ?? '';
        if (!spaces.store.findJoined(spaceId, identity.id)) throw new DriveRefusal('not_found');
        const describe = createDescriber(spaces, spaceId);
        return handle({ ...drive.state, call, identity, spaceId, requestId, links, describe });
      }),
    );
  const change = (path: string, handle: (request: DriveCall) => unknown): Route =>
    route('POST', path, async (request) => {
      const answer = await handle(request);
      spaces.changed.emit({ spaceId: request.spaceId, change: 'files' });
      return answer;
    });
  const ofCollection = (collection: DriveCollection): Route[] => [
    route('GET', `${collection}/directories/children`, (request) => list(request, collection)),
    route('GET', `${collection}/entries`, (request) => findEntries(request, collection)),
    change(`${collection}/entries/delete`, (request) => deleteEntries(request, collection)),
    change(`${collection}/imports`, (request) => importEntry(request, collection)),
    route('POST', `${collection}/uploads`, (request) => createUpload(request, collection)),
  ];
  return [
    ...driveCollectionSchema.options.flatMap(ofCollection),
    change('materials/directories', (request) => {
      const { path } = requireBody(request.call, createDirectorySchema);
      return addEntry(request, { type: 'directory', path });
    }),
    change('materials/links', (request) =>
      addEntry(request, { type: 'link', ...requireBody(request.call, createDriveLinkSchema) }),
    ),
    change('materials/entries/move', moveEntry),
    route('GET', 'entries/:id', ({ describe, ...request }) => describe(requireEntry(request))),
    route('GET', 'entries/:id/download', createDownload),
    route('GET', 'entries/:id/preview', createPreview),
    route('GET', 'uploads/:id', describeUpload),
    route('DELETE', 'uploads/:id', cancelUpload),
    change('uploads/:id/complete', completeUpload),
    ...createLinkRoutes(drive, spaces, links),
  ];
}

function createDescriber(
  spaces: SpaceService,
  spaceId: string,
): (entry: StoredEntry) => DriveEntry {
  let nameAuthor: ReturnType<SpaceService['nameAuthors']> | undefined;
  return (entry) => {
    nameAuthor ??= spaces.nameAuthors(spaceId);
    return {
      id: entry.id,
      collection: entry.collection,
      type: entry.type,
      path: entry.path,
      version: entry.version,
      size_bytes: entry.size,
      mime_type: entry.type === 'file' ? describeFile(entry.path).mimeType : undefined,
      url: entry.url ?? undefined,
      created_by: nameAuthor(entry.authorId),
      created_at: entry.createdAt,
      updated_at: entry.updatedAt,
    };
  };
}

function list(
  { entries, call, spaceId, describe }: DriveCall,
  collection: DriveCollection,
): DrivePage {
  const { searchParams } = call.url;
  const query = searchParams.get('query') ?? undefined;
  const directory = query === undefined ? readPath(searchParams.get('path')) : undefined;
  const cursor = searchParams.get('cursor') ?? undefined;
  const limit = Math.min(maxPageSize, Math.floor(Number(searchParams.get('limit'))) || maxPageSize);
  if (limit < 1) throw new DriveRefusal('invalid_request');
  const place = { spaceId, collection };
  if (directory !== undefined && directory !== '/') {
    const type = entries.findByPath(place, directory)?.type;
    if (type !== 'directory') throw new DriveRefusal(type ? 'not_a_directory' : 'not_found');
  }
  const page = entries.list({ ...place, directory, query, cursor, limit });
  return { items: page.entries.map(describe), next_cursor: page.nextCursor };
}

/** Finds the one entry at a path, or searches the names. */
function findEntries(request: DriveCall, collection: DriveCollection): DriveEntry | DrivePage {
  const { entries, call, spaceId, describe } = request;
  if (call.url.searchParams.has('query')) return list(request, collection);
  const path = readPath(call.url.searchParams.get('path'));
  const entry = entries.findByPath({ spaceId, collection }, path);
  if (!entry) throw new DriveRefusal('not_found');
  return describe(entry);
}

function readPath(path: string | null): string {
  if (path === null || path === '/') return '/';
  const { data } = drivePathSchema.safeParse(path);
  if (data === undefined) throw new DriveRefusal('invalid_request');
  return data;
}

function requireEntry({ entries, call, spaceId }: Omit<DriveCall, 'describe'>): StoredEntry {
  return entries.require(spaceId, call.params.id ?? '');
}

function addEntry(
  { entries, spaceId, identity, describe }: DriveCall,
  entry: Pick<StoredEntry, 'type' | 'path'> & { url?: string },
): DriveEntry {
  const place = { spaceId, collection: 'materials', authorId: identity.id } as const;
  return describe(entries.add({ ...entry, ...place }));
}

function moveEntry({ entries, uploads, call, spaceId, describe }: DriveCall): DriveEntry {
  const { id, path, expected_version: expected } = requireBody(call, moveDriveEntrySchema);
  const entry = entries.require(spaceId, id);
  if (entry.collection !== 'materials') throw new DriveRefusal('not_found');
  checkOwnVersion(entry, expected);
  const moved = entries.move(entry, path);
  uploads.follow(entry, moved.path);
  return describe(moved);
}

function deleteEntries(
  { entries, uploads, blobs, call, spaceId }: DriveCall,
  collection: DriveCollection,
): { deleted_ids: string[] } {
  const { entries: targets } = requireBody(call, deleteDriveEntriesSchema);
  const deleted = entries.delete({ spaceId, collection }, targets);
  const abandoned = deleted.entries.flatMap((entry) => uploads.abandon(entry));
  blobs.deleteUnused([...deleted.blobs, ...abandoned]);
  return { deleted_ids: deleted.entries.map(({ id }) => id) };
}

/** The copy shares the content, which never changes. */
function importEntry(
  { entries, call, spaceId, identity, describe }: DriveCall,
  collection: DriveCollection,
): DriveEntry {
  const { id, path } = requireBody(call, importDriveEntrySchema);
  const { type, size, blob } = entries.require(spaceId, id);
  if (type !== 'file') throw new DriveRefusal('not_a_file');
  const authorId = identity.id;
  return describe(entries.add({ spaceId, collection, type, path, size, blob, authorId }));
}

function createDownload(request: DriveCall): DriveDownload {
  const { links, call, identity, spaceId } = request;
  const { id, type, blob } = requireEntry(request);
  if (type !== 'file' || !blob) throw new DriveRefusal('not_a_file');
  return links.createDownload(call, { identity: identity.id, space: spaceId, entry: id, blob });
}

/** Nothing here shows office documents on a page, so they are previews that clients have to open themselves. */
function createPreview(request: DriveCall): DrivePreview {
  const { path, size, version } = requireEntry(request);
  const { viewer, mimeType } = describeFile(path);
  return {
    type: 'direct',
    viewer,
    mime_type: mimeType,
    file_name: driveFileName(path),
    size_bytes: size,
    version,
    ...createDownload(request),
  };
}
