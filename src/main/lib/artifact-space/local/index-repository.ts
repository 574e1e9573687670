import { randomUUID } from 'node:crypto';
import { and, eq, ne, sql, type SQL } from 'drizzle-orm';
import { type AppDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { toComparableArtifactPath } from '#shared/artifacts/artifact-paths.ts';
import type { InspectedFile } from './inspect-file.ts';
import {
  localArtifactIndexActiveBuilds as activeBuilds,
  localArtifactIndexFiles as files,
  localArtifactIndexSources as sources,
} from './schema.ts';

export interface Build {
  scopeKey: string;
  buildId: string;
}

export interface IndexEntry {
  file: InspectedFile;
  sources: {
    subChatId: string;
    filePath: string;
    sessionName: string | null;
    isCreated: boolean;
  }[];
}

/** Writes the builds of the local artifact index. Readers see only the published one. */
export class LocalArtifactIndexRepository {
  readonly #database: () => AppDatabase;

  constructor(database: () => AppDatabase) {
    this.#database = database;
  }

  getActive(scopeKey: string): Build | undefined {
    return this.#database()
      .select()
      .from(activeBuilds)
      .where(eq(activeBuilds.scopeKey, scopeKey))
      .get();
  }

  /** Starts a build, and removes those that were abandoned. */
  createBuild(scopeKey: string): Build {
    this.#write(() =>
      this.#deleteRows({ scopeKey, buildId: this.getActive(scopeKey)?.buildId ?? '' }, ne),
    );
    return { scopeKey, buildId: randomUUID() };
  }

  replaceSession(
    build: Build,
    { subChatId, entries }: { subChatId: string; entries: IndexEntry[] },
  ): void {
    const database = this.#database();
    const saveResource = database.$client.prepare<object, { id: string }>(
      `INSERT INTO local_artifact_resources (id, scope_key, path_key, created_at)
       VALUES ($id, $scopeKey, $pathKey, $createdAt)
       ON CONFLICT (scope_key, path_key) DO UPDATE SET id = id RETURNING id`,
    );
    const saveFile = database.$client.prepare(
      `REPLACE INTO local_artifact_index_files (scope_key, build_id, resource_id, canonical_path, name,
         search_name, extension, category, mime_type, size, updated_at, content_revision, available)
       VALUES ($scopeKey, $buildId, $id, $canonicalPath, $name, $searchName, $extension, $category,
         $mimeType, $size, $updatedAt, $contentRevision, 1)`,
    );
    const saveSource = database.$client.prepare(
      `INSERT OR IGNORE INTO local_artifact_index_sources (scope_key, build_id, resource_id, sub_chat_id, file_path,
         is_created)
       VALUES ($scopeKey, $buildId, $id, $subChatId, $filePath, $created)`,
    );
    this.#write(() => {
      database
        .delete(sources)
        .where(and(eq(sources.subChatId, subChatId), eq(sources.buildId, build.buildId)))
        .run();
      for (const { file, sources: fileSources } of entries) {
        if (fileSources.some((source) => source.subChatId !== subChatId))
          throw new Error('产物来源不属于当前会话');
        const pathKey = toComparableArtifactPath(file.canonicalPath);
        const resource = saveResource.get({
          ...build,
          id: randomUUID(),
          pathKey,
          createdAt: file.updatedAt,
        });
        saveFile.run({ ...build, ...resource, ...file });
        for (const source of fileSources) {
          saveSource.run({ ...build, ...resource, ...source, created: Number(source.isCreated) });
        }
      }
    });
  }

  publish(build: Build): void {
    this.#write(() => {
      this.#database()
        .insert(activeBuilds)
        .values(build)
        .onConflictDoUpdate({ target: activeBuilds.scopeKey, set: { buildId: build.buildId } })
        .run();
      this.#deleteRows(build, ne);
    });
  }

  discard(build: Build): void {
    if (this.getActive(build.scopeKey)?.buildId === build.buildId)
      throw new Error('不能丢弃正在使用的产物索引');
    this.#write(() => this.#deleteRows(build, eq));
  }

  /** Hides a file from every build until it is indexed again. */
  markUnavailable(scopeKey: string, resourceId: string): void {
    this.#database()
      .update(files)
      .set({ available: false })
      .where(and(eq(files.scopeKey, scopeKey), eq(files.resourceId, resourceId)))
      .run();
  }

  /** Returns the paths under which visible conversations have named a file. */
  getSources(
    scopeKey: string,
    resourceId: string,
    visibleSessionsQuery: SQL,
    activeBuild = this.getActive(scopeKey),
  ): { subChatId: string; path: string }[] {
    if (!activeBuild) return [];
    return this.#database().all(sql`
      WITH visible AS (${visibleSessionsQuery})
      SELECT DISTINCT sub_chat_id AS subChatId, file_path AS path FROM local_artifact_index_sources JOIN visible USING (sub_chat_id)
      WHERE scope_key = ${scopeKey} AND build_id = ${activeBuild.buildId} AND resource_id = ${resourceId}`);
  }

  #deleteRows({ scopeKey, buildId }: Build, compare: typeof eq): void {
    for (const table of [sources, files]) {
      this.#database()
        .delete(table)
        .where(and(eq(table.scopeKey, scopeKey), compare(table.buildId, buildId)))
        .run();
    }
  }

  #write(work: () => void): void {
    writeTransaction(work, this.#database());
  }
}
