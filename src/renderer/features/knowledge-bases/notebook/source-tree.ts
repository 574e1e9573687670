import type { NotebookSource } from '#shared/knowledge-bases/records.ts';
import { canonicalJson } from '#shared/json.ts';

/** The key under which the tree holds the sources without a parent. */
export const rootKey = '';

export interface SourceTree {
  childrenByParentId: ReadonlyMap<string, NotebookSource[]>;
  parentIdBySourceId: ReadonlyMap<string, string | undefined>;
}

/** Arranges sources below their folders. Each level lists its folders first, then by name. */
export function buildSourceTree(sources: readonly NotebookSource[]): SourceTree {
  const byId = new Map(sources.map((source) => [source.id, source]));
  const folders = new Map<string, string>();
  for (const { id, isDir, path } of sources) {
    const folder = normalizePath(path);
    if (isDir && folder && !folders.has(folder)) folders.set(folder, id);
  }
  const parents = new Map(
    sources.map((source) => [source.id, findParent(source, byId, folders)] as const),
  );
  const parentIdBySourceId = new Map(
    sources.map(({ id }) => [id, isInLoop(id, parents) ? undefined : parents.get(id)] as const),
  );
  const childrenByParentId = new Map<string, NotebookSource[]>();
  for (const source of sources) {
    const key = parentIdBySourceId.get(source.id) ?? rootKey;
    childrenByParentId.set(key, [...(childrenByParentId.get(key) ?? []), source]);
  }
  for (const children of childrenByParentId.values()) children.sort(compareSources);
  return { childrenByParentId, parentIdBySourceId };
}

function findParent(
  { id, parentSourceId, path }: NotebookSource,
  byId: ReadonlyMap<string, NotebookSource>,
  folders: ReadonlyMap<string, string>,
): string | undefined {
  if (parentSourceId && byId.has(parentSourceId)) return parentSourceId;
  const parent = folders.get(normalizePath(path).split('/').slice(0, -1).join('/'));
  return parent === id ? undefined : parent;
}

function isInLoop(id: string, parents: ReadonlyMap<string, string | undefined>): boolean {
  const seen = new Set<string>();
  for (let parent = parents.get(id); parent !== undefined; parent = parents.get(parent)) {
    if (parent === id) return true;
    if (seen.has(parent)) return false;
    seen.add(parent);
  }
  return false;
}

function normalizePath(path = ''): string {
  return path.split(/[/\\]/).filter(Boolean).join('/');
}

function compareSources(a: NotebookSource, b: NotebookSource): number {
  const byKind = Number(b.isDir) - Number(a.isDir);
  return byKind || displayNameOf(a).localeCompare(displayNameOf(b), undefined, { numeric: true });
}

export function displayNameOf({ title, name, id }: NotebookSource): string {
  return title || name || id;
}

/** Returns whether nothing that the screen shows has changed. */
export function isSameSource(a: NotebookSource, b: NotebookSource): boolean {
  return canonicalJson(a) === canonicalJson(b);
}
