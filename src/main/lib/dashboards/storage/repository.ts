import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { captureDataOwner, assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { ContainedReadError, readContainedFile } from '#main/lib/system/contained-files.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorCode } from '#shared/errors.ts';
import type { DashboardContent } from '#shared/dashboards/content.ts';
import {
  dashboardIdSchema,
  type DashboardSettings,
  type DashboardSettingsCommand,
  dashboardSettingsCommandSchema,
  dashboardSettingsSchema,
} from '#shared/dashboards/dashboard-id.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  inspectArtifact,
  inspectPreview,
  readDashboardManifest,
  readSnapshot,
  validateDashboardArtifact,
} from './artifact.ts';
import {
  type DashboardClientMetadata,
  type MetadataInput,
  metadataSchema,
} from './client-metadata.ts';
import { localDisk } from './disk.ts';
import { DashboardError, toDashboardError } from './errors.ts';
import { removeDashboardRegistryEntry } from './execute-storage.ts';
import {
  DASHBOARD_CLIENT_METADATA_FILE,
  DASHBOARD_MANIFEST_FILE,
  DASHBOARD_REGISTRY_DIRECTORY,
  DASHBOARD_SETTINGS_FILE,
  MAX_JSON_BYTES,
} from './layout.ts';
import { discard } from './publication.ts';
import { withDashboardRoot } from './root-lock.ts';
import { prune } from './thumbnails.ts';
import type {
  DashboardArtifact,
  DashboardConversation,
  DashboardItem,
  DashboardObservation,
  DashboardPreview,
  DashboardRepository,
} from './types.ts';

interface Deps {
  root: string;
  /** Throws once the identity that owns the dashboards is no longer active. */
  assertActive: () => void;
  /** Leaves everything as it is, even what a crash has interrupted. */
  isReadOnly?: boolean;
  log: CategoryLogger;
}

/** Reads the dashboards of one identity, and records how the application uses them. */
export class LocalDashboardRepository implements DashboardRepository {
  readonly root: string;
  readonly assertActive: () => void;
  readonly #isReadOnly: boolean;
  readonly #log: CategoryLogger;
  readonly #observations = new Map<string, DashboardObservation>();

  constructor({ root, assertActive, isReadOnly = false, log }: Deps) {
    this.root = root;
    this.assertActive = assertActive;
    this.#isReadOnly = isReadOnly;
    this.#log = log;
  }

  directory(id: string): string {
    if (!dashboardIdSchema.safeParse(id).success) throw new DashboardError('notFound');
    return path.join(this.root, id);
  }

  transaction<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#isReadOnly ? work() : withDashboardRoot(this.root, work);
  }

  list(): Promise<DashboardItem[]> {
    return this.transaction(async () => {
      if (!(await this.#hasFolder(this.root))) return [];
      const entries = await readdir(this.root, { withFileTypes: true });
      const ids = entries.filter(
        (entry) => entry.isDirectory() && dashboardIdSchema.safeParse(entry.name).success,
      );
      const items = await mapWithConcurrency(ids, 8, ({ name }) => this.#readListed(name));
      return items.filter((item) => item !== undefined);
    });
  }

  get(id: string): Promise<DashboardItem> {
    const directory = this.directory(id);
    return this.transaction(async () => {
      await this.#hasFolder(this.root);
      if (!(await this.#hasFolder(directory))) throw new DashboardError('notFound');
      try {
        return await this.#readItem(id);
      } catch (error) {
        throw toDashboardError(error);
      }
    });
  }

  async assertCurrent(item: DashboardItem): Promise<void> {
    const current = await this.get(item.id);
    const isSame =
      current.revision === item.revision &&
      current.status === item.status &&
      current.updatedAt === item.updatedAt &&
      current.manifestFingerprint === item.manifestFingerprint;
    if (!isSame) throw new DashboardError('conflict');
  }

  assertObserved({ id, fingerprint, revision }: DashboardObservation): void {
    const last = this.#observations.get(id);
    if (last?.fingerprint === fingerprint && last.revision === revision) return;
    throw new DashboardError('conflict');
  }

  async content(item: DashboardItem): Promise<DashboardContent | undefined> {
    return this.#readArtifact(item.id, item, async (directory, { manifest }) => {
      const { entryPath, latestFile } = await inspectArtifact(directory, manifest);
      return entryPath === null ? readSnapshot(directory, latestFile) : undefined;
    });
  }

  artifact(id: string): Promise<DashboardArtifact> {
    return this.#readArtifact(id, undefined, validateDashboardArtifact);
  }

  previewArtifact(id: string): Promise<DashboardPreview> {
    return this.#readArtifact(id, undefined, (directory, { manifest }) =>
      inspectPreview(directory, manifest),
    );
  }

  listArtifact(item: DashboardItem): Promise<DashboardPreview> {
    return this.#readArtifact(item.id, item, (directory, { manifest }) =>
      inspectPreview(directory, manifest),
    );
  }

  async settings(id: string): Promise<DashboardSettings> {
    const stored = await this.#readJson(this.directory(id), DASHBOARD_SETTINGS_FILE);
    return stored === undefined ? {} : dashboardSettingsSchema.parse(stored);
  }

  async updateSetting(
    id: string,
    command: DashboardSettingsCommand,
    beforeWrite = () => {},
  ): Promise<DashboardSettings> {
    this.assertActive();
    const checked = dashboardSettingsCommandSchema.parse(command);
    return this.transaction(async () => {
      beforeWrite();
      if ((await this.get(id)).status !== 'ready') throw new DashboardError('notFound');
      const settings = dashboardSettingsSchema.parse(change(await this.settings(id), checked));
      beforeWrite();
      this.assertActive();
      const file = path.join(this.directory(id), DASHBOARD_SETTINGS_FILE);
      await writeFileAtomic(file, `${JSON.stringify(settings)}\n`);
      return settings;
    });
  }

  /** Writes what the application records about a dashboard. With `observed`, nobody may have changed it since. */
  async saveMetadata(
    { scheduledTaskSource, ...input }: MetadataInput,
    observed?: DashboardObservation,
    beforeWrite = () => {},
  ): Promise<DashboardClientMetadata> {
    this.assertActive();
    if (observed) this.assertObserved(observed);
    const metadata = metadataSchema.parse(input);
    if (scheduledTaskSource === 'manifest') metadata.scheduledTaskId = null;
    const { id, manifestFingerprint: fingerprint } = metadata;
    metadata.revision = Math.max(metadata.revision, this.#observations.get(id)?.revision ?? 0);
    const directory = this.directory(id);
    await this.#hasFolder(this.root);
    if (!(await this.#hasFolder(directory))) throw new DashboardError('notFound');
    beforeWrite();
    this.assertActive();
    const file = path.join(directory, DASHBOARD_CLIENT_METADATA_FILE);
    await writeFileAtomic(file, `${JSON.stringify(metadata, null, 2)}\n`);
    if (fingerprint !== undefined) {
      this.#observations.set(id, { id, fingerprint, revision: metadata.revision });
    }
    return metadata;
  }

  async rememberContext(
    item: DashboardItem,
    { chatId, subChatId }: DashboardConversation,
    guard: () => void,
    fingerprint: string,
    preparedFingerprint?: string,
  ): Promise<DashboardItem> {
    const isUnchanged = item.chatId !== null && preparedFingerprint === fingerprint;
    const next = { chatId, subChatId, deliveredFingerprint: fingerprint };
    const isKnown =
      item.chatId === chatId &&
      item.subChatId === subChatId &&
      item.deliveredFingerprint === fingerprint;
    return isUnchanged || isKnown ? item : this.#record(item, next, guard);
  }

  attachTask(
    item: DashboardItem,
    taskId: string | null,
    guard: () => void,
  ): Promise<DashboardItem> {
    return this.#record(item, { scheduledTaskId: taskId }, guard);
  }

  async remove(id: string, guard: () => void): Promise<void> {
    await this.transaction(async () => {
      const item = await this.get(id);
      if (item.status !== 'deleted') {
        const deletedAt = new Date().toISOString();
        await this.#record(item, { deletedAt }, guard).catch((error: unknown) => {
          // Deleting is how the user makes room, so it must work without the note.
          if (errorCode(error) !== 'ENOSPC') throw error;
        });
      }
      await this.#finishRemoval(id);
    });
  }

  async isReadyForThumbnail(id: string): Promise<boolean> {
    return (await this.get(id)).status === 'ready';
  }

  /** Returns undefined for a folder that is no dashboard, one that is deleted and one that cannot be read. */
  async #readListed(id: string): Promise<DashboardItem | undefined> {
    try {
      const names = new Set(await readdir(this.directory(id)));
      const isDashboard = [DASHBOARD_CLIENT_METADATA_FILE, DASHBOARD_MANIFEST_FILE].some((name) =>
        names.has(name),
      );
      if (!isDashboard) return undefined;
      const item = await this.#readItem(id);
      if (item.status !== 'deleted') return item;
      if (!this.#isReadOnly) await this.#finishRemoval(id);
    } catch (error) {
      const { code } = toDashboardError(error);
      this.#log.warn('经营看板目录读取失败，跳过当前看板', { id, code });
    }
    return undefined;
  }

  async #readItem(id: string): Promise<DashboardItem> {
    const directory = this.directory(id);
    const stored = await this.#readJson(directory, DASHBOARD_CLIENT_METADATA_FILE);
    const metadata = stored === undefined ? undefined : metadataSchema.parse(stored);
    const item: DashboardItem = {
      id,
      name: metadata?.name ?? id,
      revision: metadata?.revision ?? 0,
      status: metadata?.deletedAt ? 'deleted' : 'unavailable',
      createdAt: await this.#readCreationTime(id),
      updatedAt: null,
      chatId: metadata?.chatId ?? null,
      subChatId: metadata?.subChatId ?? null,
      tags: [],
      scheduledTaskId: metadata?.scheduledTaskId ?? null,
      deliveredFingerprint: metadata?.deliveredFingerprint ?? null,
      manifestFingerprint: null,
    };
    if (item.status === 'deleted') return item;
    try {
      const { manifest, bytes } = await readDashboardManifest(directory);
      const { updatedAt } = await inspectArtifact(directory, manifest);
      const { name, tags = [] } = manifest;
      const fingerprint = sha256Hex(bytes);
      this.#observations.set(id, { id, fingerprint, revision: item.revision });
      return { ...item, name, tags, updatedAt, status: 'ready', manifestFingerprint: fingerprint };
    } catch (error) {
      // The user has seen this dashboard, and can delete it.
      if (metadata) return item;
      throw error;
    }
  }

  async #readCreationTime(id: string): Promise<string> {
    const registry = path.join(this.root, DASHBOARD_REGISTRY_DIRECTORY);
    const record = await this.#readJson(registry, `${id}.json`).catch(() => undefined);
    const { data } = z.object({ created_at: z.iso.datetime() }).safeParse(record);
    return data?.created_at ?? (await lstat(this.directory(id))).birthtime.toISOString();
  }

  /** Returns undefined if the file does not exist. */
  async #readJson(directory: string, name: string): Promise<unknown> {
    try {
      return JSON.parse((await readContainedFile(directory, name, MAX_JSON_BYTES)).toString());
    } catch (error) {
      if (error instanceof ContainedReadError && error.code === 'not_found') return undefined;
      throw error;
    }
  }

  #readArtifact<Result>(
    id: string,
    given: DashboardItem | undefined,
    read: (
      directory: string,
      manifest: Awaited<ReturnType<typeof readDashboardManifest>>,
    ) => Promise<Result>,
  ): Promise<Result> {
    return this.transaction(async () => {
      const item = given ?? (await this.get(id));
      if (item.status !== 'ready') throw new DashboardError('invalidArtifact');
      try {
        const directory = this.directory(id);
        return await read(directory, await readDashboardManifest(directory));
      } catch (error) {
        throw toDashboardError(error);
      }
    });
  }

  #record(
    item: DashboardItem,
    changes: Partial<DashboardClientMetadata>,
    guard: () => void,
  ): Promise<DashboardItem> {
    return this.transaction(async () => {
      await this.assertCurrent(item);
      const { manifestFingerprint, ...known } = item;
      const metadata = {
        ...known,
        ...(manifestFingerprint !== null && { manifestFingerprint }),
        ...changes,
        revision: item.revision + 1,
      };
      await this.saveMetadata(metadata, undefined, guard);
      return this.get(item.id);
    });
  }

  async #finishRemoval(id: string): Promise<void> {
    await removeDashboardRegistryEntry(this.root, id, this.assertActive);
    // A picture that stays is never shown again.
    await prune(this.root, id, undefined, this.assertActive).catch(() => {});
    await discard(this.directory(id), localDisk);
    this.#observations.delete(id);
  }

  /** Returns whether the folder exists. Throws if a link or file takes its place. */
  async #hasFolder(directory: string): Promise<boolean> {
    try {
      if ((await lstat(directory)).isDirectory()) return true;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return false;
      throw toDashboardError(error);
    }
    throw new DashboardError('invalidArtifact');
  }
}

function change(settings: DashboardSettings, command: DashboardSettingsCommand): DashboardSettings {
  if (command.operation === 'clear') return {};
  const rest = Object.entries(settings).filter(([key]) => key !== command.key);
  return Object.fromEntries(
    command.operation === 'set' ? [...rest, [command.key, command.value]] : rest,
  );
}

let current: { key: string; repository: LocalDashboardRepository } | undefined;

/** Returns the dashboards of the identity, or of the device in an installation whose accounts share their data. */
export function getDashboardRepository(
  scope: LocalIdentityScope | undefined = captureDataOwner(),
): LocalDashboardRepository {
  const root = pathManager.getProfileResourceDir('dashboards', scope?.identityKey);
  const key = `${scope?.activationId}\n${root}`;
  if (current?.key !== key) {
    const assertActive = (): void => {
      if (scope) assertLocalIdentityScope(scope);
    };
    const log = createCategoryLogger('Dashboards');
    current = { key, repository: new LocalDashboardRepository({ root, assertActive, log }) };
  }
  return current.repository;
}
