import { existsSync } from 'node:fs';
import { rmdir } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';

interface WorkspaceRoot {
  id: string;
  kind: 'primary' | 'output' | 'additional';
  path: string;
}

/** The directories that a turn works in. */
export interface ExecutionWorkspaceContext {
  chatId: string;
  subChatId: string;
  primaryRootId: 'primary';
  roots: WorkspaceRoot[];
  /** Changes when a root is added, removed, reordered or moved. */
  revision: number;
  updatedAt: string;
}

interface WorkspaceRequest {
  chatId: string;
  subChatId: string;
  cwd: string;
  outputDirectory?: string;
  userSelectedDirectories?: readonly string[];
  include?: readonly WorkspaceRoot['kind'][];
}

/** Names each directory once, under the first kind that it has. Returns undefined if there is none. */
export function buildExecutionWorkspaceContext(
  request: WorkspaceRequest,
): ExecutionWorkspaceContext | undefined {
  const { chatId, subChatId, cwd, outputDirectory = '', userSelectedDirectories = [] } = request;
  const { include = ['output', 'additional'] } = request;
  const roots = [
    toRoot('primary', cwd),
    toRoot('output', outputDirectory),
    ...userSelectedDirectories.map((directory) => toRoot('additional', directory)),
  ]
    .filter((root) => root.path !== '' && (root.kind === 'primary' || include.includes(root.kind)))
    .filter((root, index, all) => all.findIndex((other) => other.path === root.path) === index);
  if (roots.length === 0) return undefined;
  const revision = stableHash(
    roots.map((root) => `${root.id}:${root.kind}:${root.path}`).join('|'),
  );
  const updatedAt = new Date().toISOString();
  return { chatId, subChatId, primaryRootId: 'primary', roots, revision, updatedAt };
}

/** Creates the folders of a managed workspace. After a failure it leaves none of those that it created. */
export async function prepareWorkspace(
  directory: string,
  includeOutputs: boolean,
  createDirectory: (directory: string) => Promise<unknown>,
): Promise<{ paths: { path: string; existed: boolean }[] }> {
  const names = includeOutputs ? ['uploads', 'outputs'] : ['uploads'];
  const folders = names.map((name) => path.join(directory, name));
  const paths = [directory, ...folders].map((at) => ({ path: at, existed: existsSync(at) }));
  const results = await Promise.allSettled(folders.map(async (folder) => createDirectory(folder)));
  const failure = results.find((result) => result.status === 'rejected');
  if (!failure) return { paths };
  for (const created of paths.filter(({ existed }) => !existed).reverse()) {
    // A folder that somebody has filled meanwhile stays.
    await rmdir(created.path).catch(() => {});
  }
  throw failure.reason;
}

function toRoot(kind: WorkspaceRoot['kind'], directory: string): WorkspaceRoot {
  const normalized = directory.trim() === '' ? '' : path.resolve(directory);
  const id = kind === 'additional' ? `additional:${stableHash(normalized).toString(36)}` : kind;
  return { id, kind, path: normalized };
}

function stableHash(text: string): number {
  return Number.parseInt(sha256Hex(text).slice(0, 12), 16);
}
