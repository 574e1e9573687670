import { eq, sql, type SQL } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { MoveToTrash } from '#main/lib/host-tools/safe-delete/trash.ts';
import { resolveArtifactSort } from '#shared/artifact-space/list-rules.ts';
import type {
  ArtifactItem,
  ArtifactItemPage,
  ArtifactSource,
  ListRequest,
} from '#shared/artifact-space/records.ts';
import { errorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { ArtifactApiError, notAllowed, notFound } from '../artifact-api-error.ts';
import type { LocalArtifactHostContext } from './contexts.ts';
import type { ArtifactDeliveryRepository } from './delivery-repository.ts';
import type { LocalArtifactIndexRepository } from './index-repository.ts';
import type { LocalArtifactIndexService } from './index-service.ts';
import { inspectLocalArtifactFile, toSearchText } from './inspect-file.ts';
import {
  artifact,
  type DiscoveredArtifact,
  fromDiscoveredArtifact,
  type LocalArtifactRow,
} from './local-records.ts';
import { ArtifactQueryDiagnostics } from './query-diagnostics.ts';
import { localArtifactResources as resources } from './schema.ts';

const pageSize = 100;

/** Each order is that of `compareArtifacts`. */
const sortColumns = {
  updated_at: ['updatedAt'],
  created_at: ['createdAt', 'updatedAt'],
  last_accessed_at: ['coalesce(lastAccessedAt, updatedAt)', 'updatedAt'],
  size: ['size'],
};

interface Deps {
  capture: () => LocalArtifactHostContext;
  index: LocalArtifactIndexService;
  repository: LocalArtifactIndexRepository;
  deliveries: ArtifactDeliveryRepository;
  /** Returns the real path of a file that the conversation may show. Throws for any other file. */
  authorize: (file: ConversationFile) => Promise<string>;
  moveToTrash: MoveToTrash;
}

/** Reads and changes the indexed files of the signed-in identity. */
export class LocalArtifacts {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(request: ListRequest, cursor?: string): Promise<ArtifactItemPage> {
    const context = this.#deps.capture();
    await this.#deps.index.ensureBuilt(context);
    const { sort_by: field, sort_order: direction } = resolveArtifactSort(request);
    const order = [...sortColumns[field], 'resourceId']
      .map((column) => `${column} ${direction}`)
      .join(', ');
    const conditions = [sql`instr(file.search_name, ${toSearchText(request.query)}) > 0`];
    if (request.tab === 'favorites') conditions.push(sql`resource.favorited_at IS NOT NULL`);
    if (request.categories.length > 0) conditions.push(sql`file.category IN ${request.categories}`);
    const offset = Number(cursor) || 0;
    const rows = await new ArtifactQueryDiagnostics().run(
      'local-list',
      () => this.#select(context, sql.join(conditions, sql` AND `), order, offset),
      ({ length }) => ({ rows: length }),
    );
    return {
      items: rows.slice(0, pageSize).map((row) => fromDiscoveredArtifact(toDiscovered(row))),
      nextCursor: rows.length > pageSize ? String(offset + pageSize) : undefined,
    };
  }

  async detail(resourceId: string): Promise<ArtifactItem> {
    return fromDiscoveredArtifact(await this.resolve(resourceId));
  }

  /** Returns the file as it is on disk now. Throws 404 `LOCAL_ARTIFACT_UNAVAILABLE` if it is gone. */
  async resolve(resourceId: string): Promise<DiscoveredArtifact> {
    const { capture, repository, deliveries, authorize } = this.#deps;
    const context = capture();
    const row = this.#require(context, resourceId);
    const sources = context.run(() =>
      repository.getSources(
        context.scopeKey,
        resourceId,
        deliveries.visibleSessionsQuery(context.namespace),
      ),
    );
    let refusal: unknown;
    for (const source of sources) {
      const file = await inspectLocalArtifactFile(source.path, context);
      // A path that has become a link to another file no longer names this artifact.
      if (file?.canonicalPath !== row.canonicalPath) continue;
      try {
        // Only the conversation that has named the path may open it.
        const target = await context.run(() => authorize(source));
        if (target !== row.canonicalPath) continue;
        return toDiscovered({ ...row, ...file });
      } catch (error) {
        refusal = error;
      }
    }
    if (refusal) throw refusal;
    repository.markUnavailable(context.scopeKey, resourceId);
    throw new ArtifactApiError(404, 'LOCAL_ARTIFACT_UNAVAILABLE');
  }

  resolveSource(resourceId: string): ArtifactSource {
    const row = this.#find(this.#deps.capture(), resourceId);
    return row
      ? { kind: 'local', chatId: row.chatId, subChatId: row.subChatId }
      : { kind: 'unavailable', reason: 'task-deleted' };
  }

  setFavorite(resourceId: string, favorite: boolean): { is_favorited: boolean } {
    this.#update(resourceId, { favoritedAt: favorite ? Date.now() : null });
    return { is_favorited: favorite };
  }

  recordAccess(resourceId: string): void {
    this.#update(resourceId, { lastAccessedAt: Date.now() });
  }

  /** Moves a file that a task has created to the system trash. If that fails, the file stays where it is. */
  async remove(resourceId: string): Promise<void> {
    const context = this.#deps.capture();
    const { canonicalPath, isCreated } = await this.resolve(resourceId);
    if (!isCreated) throw notAllowed();
    await context
      .run(() => this.#deps.moveToTrash(canonicalPath))
      .catch((error: unknown) => {
        const code = errorCode(error) ?? 'REMOVAL_FAILED';
        throw new ArtifactApiError(code === 'EACCES' || code === 'EPERM' ? 403 : 500, code);
      });
    this.#deps.repository.markUnavailable(context.scopeKey, resourceId);
  }

  #update(resourceId: string, change: Partial<typeof resources.$inferInsert>): void {
    this.#require(this.#deps.capture(), resourceId);
    getDatabase().update(resources).set(change).where(eq(resources.id, resourceId)).run();
  }

  #require(context: LocalArtifactHostContext, resourceId: string): LocalArtifactRow {
    const row = this.#find(context, resourceId);
    if (!row) throw notFound();
    return row;
  }

  #find(context: LocalArtifactHostContext, resourceId: string): LocalArtifactRow | undefined {
    return this.#select(context, sql`file.resource_id = ${resourceId}`, 'resourceId', 0)[0];
  }

  /** Returns one row more than a page holds. A file's origin is the first visible conversation that named it. */
  #select(
    context: LocalArtifactHostContext,
    condition: SQL,
    order: string,
    offset: number,
  ): LocalArtifactRow[] {
    const build = this.#deps.repository.getActive(context.scopeKey);
    if (!build) return [];
    const visible = context.run(() =>
      this.#deps.deliveries.visibleSessionsQuery(context.namespace),
    );
    const fromSourcesOf = (resourceId: SQL) => sql`
      FROM local_artifact_index_sources AS source CROSS JOIN visible ON visible.sub_chat_id = source.sub_chat_id
      WHERE source.scope_key = ${build.scopeKey} AND source.build_id = ${build.buildId} AND source.resource_id = ${resourceId}`;
    return getDatabase().all(sql`
      WITH visible AS NOT MATERIALIZED (${visible}), page AS MATERIALIZED (
        SELECT file.resource_id AS resourceId, canonical_path AS canonicalPath, name, extension, category,
          mime_type AS mimeType, size, updated_at AS updatedAt, content_revision AS contentRevision,
          created_at AS createdAt, last_accessed_at AS lastAccessedAt, favorited_at AS favoritedAt
        FROM local_artifact_index_files AS file
        CROSS JOIN local_artifact_resources AS resource ON resource.id = file.resource_id
        WHERE file.scope_key = ${build.scopeKey} AND file.build_id = ${build.buildId} AND available AND ${condition}
          AND EXISTS (SELECT 1 ${fromSourcesOf(sql`file.resource_id`)})
        ORDER BY ${sql.raw(order)} LIMIT ${pageSize + 1} OFFSET ${offset})
      SELECT page.*, origin.sub_chat_id AS subChatId, origin.chat_id AS chatId, origin.session_name AS sessionName,
        (SELECT max(source.is_created) ${fromSourcesOf(sql`page.resourceId`)}) AS isCreated
      FROM page CROSS JOIN visible AS origin
        ON origin.sub_chat_id = (SELECT min(source.sub_chat_id) ${fromSourcesOf(sql`page.resourceId`)})
      ORDER BY ${sql.raw(order)}`);
  }
}

function toDiscovered(row: LocalArtifactRow): DiscoveredArtifact {
  const { canonicalPath, isCreated } = row;
  return { artifact: artifact(row), canonicalPath, isCreated: Boolean(isCreated) };
}
