import { randomUUID } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { parseConversationFileId } from '#shared/artifact-space/local-ids.ts';
import type { ArtifactItem } from '#shared/artifact-space/records.ts';
import { toComparableArtifactPath } from '#shared/artifacts/artifact-paths.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { ArtifactApiError, notAllowed, notFound } from '../artifact-api-error.ts';
import type { LocalArtifactHostContext } from './contexts.ts';
import type { ArtifactDeliveryRepository } from './delivery-repository.ts';
import { inspectLocalArtifactFile } from './inspect-file.ts';
import { artifact, fromDiscoveredArtifact } from './local-records.ts';
import { localArtifactResources as resources } from './schema.ts';

interface Deps {
  capture: () => LocalArtifactHostContext;
  deliveries: ArtifactDeliveryRepository;
  /** Returns the real path of a file that the conversation may show. Throws for any other file. */
  authorize: (file: ConversationFile) => Promise<string>;
  isSecret: (file: string) => Promise<boolean>;
}

/** Reads the local files that are named by conversation and path. They share their favourites with the index. */
export class ArtifactLocalFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws 404 `LOCAL_ARTIFACT_UNAVAILABLE` if the file is gone. */
  async detail(resourceId: string): Promise<ArtifactItem> {
    const { file, origin, key } = await this.#inspect(resourceId);
    const {
      createdAt = file.updatedAt,
      lastAccessedAt = null,
      favoritedAt = null,
    } = getDatabase()
      .select()
      .from(resources)
      .where(and(eq(resources.scopeKey, key.scopeKey), eq(resources.pathKey, key.pathKey)))
      .get() ?? {};
    const row = { ...file, ...origin, resourceId, createdAt, lastAccessedAt, favoritedAt };
    // The file may be the user's own, which the agent has only edited.
    return fromDiscoveredArtifact({ ...file, artifact: artifact(row), isCreated: false });
  }

  async setFavorite(resourceId: string, favorite: boolean): Promise<{ is_favorited: boolean }> {
    const { file, key } = await this.#inspect(resourceId);
    const favoritedAt = favorite ? Date.now() : null;
    getDatabase()
      .insert(resources)
      .values({ ...key, id: randomUUID(), createdAt: file.updatedAt, favoritedAt })
      .onConflictDoUpdate({ target: [resources.scopeKey, resources.pathKey], set: { favoritedAt } })
      .run();
    return { is_favorited: favorite };
  }

  async #inspect(resourceId: string) {
    const { capture, deliveries, authorize, isSecret } = this.#deps;
    const context = capture();
    const named = parseConversationFileId(resourceId);
    const [session] = named
      ? context.run(() => deliveries.list(undefined, named.subChatId, context.namespace))
      : [];
    if (!named || !session) throw notFound();
    const file = await inspectLocalArtifactFile(await context.run(() => authorize(named)), context);
    if (!file) throw new ArtifactApiError(404, 'LOCAL_ARTIFACT_UNAVAILABLE');
    if (await context.run(() => isSecret(file.canonicalPath))) throw notAllowed();
    context.assertCurrent();
    return {
      file,
      origin: { subChatId: session.id, sessionName: session.name ?? session.chatName },
      key: { scopeKey: context.scopeKey, pathKey: toComparableArtifactPath(file.canonicalPath) },
    };
  }
}
