import { randomUUID } from 'node:crypto';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isPathInside } from '#platform/system/path-inside.ts';
import { resolveJudgedEntry, resolveJudgedPath } from '#platform/system/judged-path.ts';
import { errorCode } from '#shared/errors.ts';
import { dashboardIdSchema } from '#shared/dashboards/dashboard-id.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  type DashboardManifest,
  escapeScript,
  readDashboardManifest,
  validateDashboardArtifact,
} from './artifact.ts';
import { type DashboardDisk, localDisk } from './disk.ts';
import { DashboardError, DashboardStorageError } from './errors.ts';
import {
  DASHBOARD_CLIENT_METADATA_FILE,
  DASHBOARD_REGISTRY_DIRECTORY,
  MAX_JSON_BYTES,
} from './layout.ts';
import {
  checkedDirectories,
  entryExists,
  publish,
  readBytes,
  stageArtifact,
  stageJson,
  type StorageContext,
  writableDisk,
} from './publication.ts';
import { withDashboardRoot } from './root-lock.ts';
import type {
  DashboardPublication,
  DashboardRegistryRecord,
  DashboardStorageFailure,
  DashboardStorageGuard,
  DashboardStorageOperation,
  DashboardStorageResult,
} from './types.ts';

type OperationName = DashboardStorageOperation['operation'];
type Operation<Name extends OperationName> = Extract<
  DashboardStorageOperation,
  { operation: Name }
>;

const registryRecordSchema = z.looseObject({
  id: dashboardIdSchema,
  version: z.int().min(1),
  scheduled_task_id: z.string().nullish(),
});

/**
 * Runs one operation on the dashboards of an identity, while no other one runs. Returns expected failures for the agent
 * to read, and throws all others.
 */
export async function executeDashboardStorage<Name extends OperationName>(
  operation: Operation<Name>,
  guard: DashboardStorageGuard,
  disk: DashboardDisk = localDisk,
): Promise<DashboardStorageResult<Name> | DashboardStorageFailure> {
  guard.assertActive();
  try {
    const root = await resolveJudgedEntry(guard.root);
    const context = { ...guard, root, disk };
    const resolved = await resolvePaths(operation, context);
    const result = await withDashboardRoot(root, () => run(resolved, context), disk);
    return result as DashboardStorageResult<Name>;
  } catch (error) {
    if (!(error instanceof DashboardStorageError)) throw error;
    const { code, message, isRecoverable } = error;
    return { ok: false, error: { code, message, recoverable: isRecoverable } };
  }
}

/** Deletes the record of a dashboard that the user has deleted. */
export async function removeDashboardRegistryEntry(
  root: string,
  id: string,
  assertActive: () => void,
): Promise<void> {
  assertActive();
  const code = 'invalid_registry';
  const file = registryFile(await resolveJudgedEntry(root), parseId(id));
  assertActive();
  await checkedDirectories(path.dirname(file), code, true);
  if (!(await entryExists(file))) return;
  if (!(await lstat(file)).isFile()) {
    throw new DashboardStorageError(code, '文件不可用或包含软链接');
  }
  await localDisk.remove(file);
}

/** Accepts an id with or without hyphens, in braces and in either letter case. */
export function parseId(id: string): string {
  const digits = id
    .replaceAll(/^\{+|(?<!\})\}+$/g, '')
    .replaceAll('-', '')
    .trim()
    .toLowerCase();
  const parts = /^([\da-f]{8})([\da-f]{4})([\da-f]{4})([\da-f]{4})([\da-f]{12})$/.exec(digits);
  if (!parts) throw new DashboardStorageError('invalid_dashboard_id', '看板 ID 无效');
  return parts.slice(1).join('-');
}

async function run(
  operation: DashboardStorageOperation,
  context: StorageContext,
): Promise<unknown> {
  const { root } = context;
  const name = operation.operation;
  context.assertActive();
  if (name !== 'list' && name !== 'status') writableDisk(context);
  await checkedDirectories(root, 'invalid_artifact', true);
  if (name === 'list') return listDashboards(context);
  if (name === 'create') {
    const newId = operation.id === undefined ? randomUUID() : parseId(operation.id);
    return publishDashboard(newId, operation.dir, undefined, context);
  }

  const id = parseId(operation.id);
  const record = await readMetadata(root, id, context);
  if (name === 'status') return { ok: true, data: { ...record, path: path.join(root, id) } };
  if ('expectedVersion' in operation && operation.expectedVersion !== record.version) {
    throw versionConflict(name === 'update' ? '，请重新获取最新版本后再更新' : '');
  }
  if (name === 'mountTask') return bindTask(record, parseTaskId(operation.taskId), context);
  if (name === 'unmountTask') return bindTask(record, null, context);
  if (name === 'fetch') return fetchDashboard(record, operation.out, context);
  return publishDashboard(id, operation.dir, record, context);
}

/** Resolves the folders that an operation names, which must lie in a workspace. */
async function resolvePaths(
  operation: DashboardStorageOperation,
  { workspaces }: DashboardStorageGuard,
): Promise<DashboardStorageOperation> {
  const roots = await Promise.all(workspaces.map((workspace) => resolveJudgedPath(workspace)));
  const resolve = async (given: string, code: 'invalid_artifact' | 'invalid_output') => {
    // A relative path would depend on the folder in which the application was started.
    const isUsable = path.isAbsolute(given) && !given.includes('\0');
    const real = isUsable ? await resolveJudgedPath(given).catch(() => undefined) : undefined;
    const isOpen = (root: string, target: string): boolean =>
      isPathInside(root, target) &&
      // Other programs run what hidden folders hold, or take settings from it.
      (code === 'invalid_artifact' || !/(?:^|[\\/])\./.test(path.relative(root, target)));
    if (real && roots.some((root) => isOpen(root, real))) return real;
    const message = isUsable ? '目录必须位于当前任务的工作目录内' : '目录必须是绝对路径';
    throw new DashboardStorageError(code, message);
  };
  if ('dir' in operation) {
    return { ...operation, dir: await resolve(operation.dir, 'invalid_artifact') };
  }
  if ('out' in operation) {
    if (!path.isAbsolute(operation.out)) throw invalidOutput();
    return { ...operation, out: await resolve(operation.out, 'invalid_output') };
  }
  return operation;
}

async function listDashboards(context: StorageContext): Promise<unknown> {
  const { root } = context;
  const directory = path.join(root, DASHBOARD_REGISTRY_DIRECTORY);
  await checkedDirectories(directory, 'invalid_registry', true);
  const names = (await entryExists(directory)) ? await readdir(directory) : [];
  const ids = names.flatMap(
    (name) => dashboardIdSchema.safeParse(path.parse(name).name).data ?? [],
  );
  const records = await Promise.all(
    ids.map((id) =>
      readMetadata(root, id, context).catch((error: unknown) => {
        // One damaged record must not hide the other dashboards.
        if (error instanceof DashboardStorageError) return undefined;
        throw error;
      }),
    ),
  );
  return { ok: true, data: records.filter((record) => record !== undefined) };
}

async function readMetadata(
  root: string,
  id: string,
  { assertActive }: StorageContext,
): Promise<DashboardRegistryRecord> {
  assertActive();
  const metadata = await readClientMetadata(root, id).catch(() => undefined);
  const isDeleted = isRecord(metadata) && Boolean(metadata.deletedAt);
  const notFound = (cause?: unknown) =>
    new DashboardStorageError('not_found', '本地看板不存在', cause);
  if (isDeleted) throw notFound();
  let stored: unknown;
  try {
    const bytes = await readBytes(registryFile(root, id), MAX_JSON_BYTES, 'invalid_registry');
    stored = JSON.parse(bytes.toString());
  } catch (error) {
    const isRefused = error instanceof DashboardStorageError;
    throw isRefused && errorCode(error.cause) !== 'not_found' ? error : notFound(error);
  }
  const { data } = registryRecordSchema.safeParse(stored);
  if (data?.id === id) return data as DashboardRegistryRecord;
  throw new DashboardStorageError('invalid_registry', '本地看板元数据损坏');
}

/** Returns the scheduled task that the application has attached to the dashboard. */
async function clientTask(
  root: string,
  id: string,
  { assertActive }: StorageContext,
): Promise<string | null> {
  assertActive();
  await checkedDirectories(path.join(root, id), 'invalid_artifact');
  const unconfirmed = (message: string, cause?: unknown) =>
    new DashboardStorageError('client_task_binding_unconfirmed', message, cause);
  const metadata = await readClientMetadata(root, id).catch((error: unknown) => {
    const hint = '请先调用 profile_business_dashboard.attachTask';
    throw unconfirmed(`客户端看板关联不可验证，${hint}`, error);
  });
  if (!isRecord(metadata) || metadata.id !== id || metadata.scheduledTaskId === undefined) {
    throw unconfirmed('客户端看板关联元数据无效');
  }
  const taskId = metadata.scheduledTaskId;
  if (taskId === null || dashboardIdSchema.safeParse(taskId).success)
    return taskId as string | null;
  throw unconfirmed('客户端看板关联的定时任务 ID 无效');
}

async function bindTask(
  record: DashboardRegistryRecord,
  taskId: string | null,
  context: StorageContext,
): Promise<unknown> {
  const { id, version } = record;
  const { root } = context;
  if ((await clientTask(root, id, context)) !== taskId) {
    const message = '客户端 attachTask 关联尚未与预期定时任务一致';
    throw new DashboardStorageError('client_task_binding_unconfirmed', message);
  }
  context.assertActive();
  const binding = { ok: true, dashboard_id: id, scheduled_task_id: taskId };
  if (record.scheduled_task_id === taskId) return { ...binding, status: 'no_change', version };
  const next = { ...record, scheduled_task_id: taskId, version: version + 1 };
  const file = registryFile(root, id);
  const staged = await stageJson(file, next, context);
  try {
    if ((await readMetadata(root, id, context)).version !== version) throw versionConflict();
    await writableDisk(context).rename(staged, file);
  } finally {
    await tidy(staged, context);
  }
  return { ...binding, version: next.version };
}

async function publishDashboard(
  id: string,
  source: string,
  previous: DashboardRegistryRecord | undefined,
  context: StorageContext,
): Promise<DashboardPublication> {
  const { root } = context;
  const stage = path.join(root, `.new-${randomUUID()}`);
  const target = path.join(root, id);
  let staged: string | undefined;
  try {
    await stageArtifact(source, stage, context, escapeData);
    const { manifest, updatedAt } = await validateStage(stage, context);
    const record: DashboardRegistryRecord = {
      created_at: updatedAt,
      ...previous,
      id,
      version: (previous?.version ?? 0) + 1,
      name: manifest.name,
      updated_at: updatedAt,
    };
    const file = registryFile(root, id);
    staged = await stageJson(file, record, context);
    await publish(stage, target, previous !== undefined, { from: staged, to: file }, context);
    const { version } = record;
    return { ok: true, dashboard_id: id, version, name: manifest.name, updated_at: updatedAt };
  } finally {
    if (staged) await tidy(staged, context);
    await tidy(stage, context);
  }
}

async function fetchDashboard(
  { id, version }: DashboardRegistryRecord,
  out: string,
  context: StorageContext,
): Promise<unknown> {
  if (await entryExists(out)) throw invalidOutput();
  const directory = path.join(context.root, id);
  const stage = path.join(path.dirname(out), `.${path.basename(out)}-${randomUUID()}`);
  try {
    const inventory = await stageArtifact(directory, stage, context);
    if (await entryExists(out)) throw invalidOutput();
    await publish(stage, out, false, undefined, context);
    return { ok: true, dashboard_id: id, version, duxo_content_path: directory, out, inventory };
  } finally {
    await tidy(stage, context);
  }
}

async function validateStage(
  stage: string,
  { needsOwnPage = false }: StorageContext,
): Promise<{ manifest: DashboardManifest; updatedAt: string }> {
  try {
    const manifest = await readDashboardManifest(stage, 'artifact');
    const { updatedAt, entryPath } = await validateDashboardArtifact(stage, manifest);
    if (needsOwnPage && entryPath === null) {
      const message = 'manifest.json names no "entry". Give the data as "content" or "file"';
      throw new DashboardStorageError('invalid_artifact', message);
    }
    return { manifest: manifest.manifest, updatedAt };
  } catch (error) {
    if (!(error instanceof DashboardError)) throw error;
    const expected = error.diagnostic ? `; expected ${error.diagnostic.expectation}` : '';
    throw new DashboardStorageError('invalid_artifact', error.message + expected, error);
  }
}

/** Removes what is left of a publication. If that fails, the publication still has its result. */
async function tidy(entry: string, { disk }: StorageContext): Promise<void> {
  await disk.remove(entry).catch(() => {});
}

/** Snapshots that somebody else wrote may hold a "<", which could end their element in an exported page. */
function escapeData(file: string, data: Buffer): string | Uint8Array {
  if (!/^data\/.*\.js$/.test(file) || !data.includes('<')) return data;
  const text = data.toString();
  const [, json = ''] = /^\s*window\.\w+\s*=([^]*);\s*$/.exec(text) ?? [];
  // In code for a page of the dashboard's own, "<" also compares.
  return parseJson(json) === undefined ? data : escapeScript(text);
}

async function readClientMetadata(root: string, id: string): Promise<unknown> {
  const file = path.join(root, id, DASHBOARD_CLIENT_METADATA_FILE);
  return JSON.parse((await readBytes(file, MAX_JSON_BYTES, 'invalid_artifact')).toString());
}

function parseTaskId(taskId: string): string {
  const { data } = dashboardIdSchema.safeParse(taskId.trim().toLowerCase());
  if (data) return data;
  throw new DashboardStorageError('client_task_binding_unconfirmed', '定时任务 ID 无效');
}

function registryFile(root: string, id: string): string {
  return path.join(root, DASHBOARD_REGISTRY_DIRECTORY, `${id}.json`);
}

function versionConflict(hint = ''): DashboardStorageError {
  return new DashboardStorageError('version_conflict', `看板版本已变化${hint}`);
}

function invalidOutput(): DashboardStorageError {
  const message = 'fetch 输出必须是不存在的绝对路径';
  return new DashboardStorageError('invalid_output', message);
}
