import * as z from 'zod/mini';
import { errorCode } from '#shared/errors.ts';
import {
  driveEntrySchema,
  driveFailureSchema,
  drivePageSchema,
  type DriveEntry,
  type DrivePage,
} from '#shared/spaces/drive.ts';
import { createConflictPath, spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import {
  type SpaceDriveContext,
  type SpaceRouteRequest,
  spaceRouteRequestSchema,
} from '#shared/spaces/route-request.ts';
import type { SpaceRequest } from '../use-space-request.ts';

export type SpaceDriveApi = ReturnType<typeof createSpaceDriveApi>;

/** Identifies the version of an entry that a change is meant for. */
type EntryVersion = Pick<DriveEntry, 'id' | 'version'>;

/** The first page is small, so that a large directory opens at once. */
const firstPageSize = 100;
const pageSize = 500;
const deletedSchema = z.object({ deleted_ids: z.array(z.string()) });

/** Creates a client of the drives of spaces. All its calls end with `signal`. */
export function createSpaceDriveApi(request: SpaceRequest, signal: AbortSignal) {
  async function call<Schema extends z.core.$ZodType>(
    context: SpaceDriveContext,
    [method, route]: ['GET' | 'POST', string],
    answer: Schema,
    body?: SpaceRouteRequest['body'],
  ): Promise<z.output<Schema>> {
    signal.throwIfAborted();
    const path = `${spaceDrivePath(context.spaceId)}/${route}`;
    const record = spaceRouteRequestSchema.parse({
      service: 'drive',
      context,
      path,
      method,
      ...(body !== undefined && { body }),
      timeoutMs: path.endsWith('/imports') ? 180_000 : 30_000,
    });
    const { ok, status, data, requestId } = await request(record, signal);
    signal.throwIfAborted();
    if (ok) return z.parse(answer, data);
    const failure = driveFailureSchema.safeParse(data).data;
    throw new DriveApiError(status, failure?.error ?? 'request_failed', requestId);
  }

  const list = (
    context: SpaceDriveContext,
    route: string,
    query: Record<string, string | undefined>,
  ): Promise<DrivePage> => {
    const limit = query.cursor === undefined ? firstPageSize : pageSize;
    const given = Object.entries({ ...query, limit: String(limit) }).filter(
      (entry): entry is [string, string] => entry[1] !== undefined,
    );
    const address = `${context.collection}/${route}?${new URLSearchParams(given)}`;
    return call(context, ['GET', address], drivePageSchema);
  };

  return {
    /** Lists a directory, page by page. */
    listPage: (context: SpaceDriveContext, path: string, cursor?: string) =>
      list(context, 'directories/children', { path, cursor }),
    /** Finds entries of the whole collection by their names. */
    search: (context: SpaceDriveContext, query: string, cursor?: string) =>
      list(context, 'entries', { query, cursor }),
    stat: (context: SpaceDriveContext, path: string) => {
      const query = new URLSearchParams({ path });
      return call(context, ['GET', `${context.collection}/entries?${query}`], driveEntrySchema);
    },
    statById: (context: SpaceDriveContext, id: string) =>
      call(context, ['GET', `entries/${encodeURIComponent(id)}`], driveEntrySchema),
    mkdir: (context: SpaceDriveContext, path: string) =>
      call(context, ['POST', 'materials/directories'], driveEntrySchema, { path }),
    link: (context: SpaceDriveContext, path: string, url: string) =>
      call(context, ['POST', 'materials/links'], driveEntrySchema, { path, url }),
    /** Moves or renames an entry. Fails with "version_conflict" if somebody else has changed it. */
    move: (context: SpaceDriveContext, { id, version }: EntryVersion, path: string) =>
      call(context, ['POST', 'materials/entries/move'], driveEntrySchema, {
        id,
        path,
        expected_version: version,
      }),
    /** Deletes entries, and directories with all that they contain. */
    remove: (context: SpaceDriveContext, entries: readonly EntryVersion[]) =>
      call(context, ['POST', `${context.collection}/entries/delete`], deletedSchema, {
        entries: entries.map(({ id, version }) => ({ id, expected_version: version })),
      }),
    /** Copies a file that came with a message into the collection. */
    importAttachment: (context: SpaceDriveContext, id: string, path: string) =>
      call(context, ['POST', `${context.collection}/imports`], driveEntrySchema, { id, path }),
  };
}

/** Returns a path for a copy that would collide with an existing entry. */
export function makeDriveConflictName(path: string): string {
  return createConflictPath(path);
}

/** Runs a change that needs a free path. If the path is taken, it runs once more with another name. */
export async function withFreeDrivePath<Result>(
  path: string,
  change: (path: string) => Promise<Result>,
): Promise<Result> {
  try {
    return await change(path);
  } catch (error) {
    if (errorCode(error) !== 'path_exists') throw error;
    return change(makeDriveConflictName(path));
  }
}
