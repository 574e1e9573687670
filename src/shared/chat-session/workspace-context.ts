interface WorkspaceRoot {
  id: string;
  kind: 'primary' | 'output' | 'additional';
  path: string;
}

/** The directories that a conversation's agent works in. */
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
  chatId?: string;
  subChatId?: string;
  cwd: string;
  outputDirectory?: string;
  userSelectedDirectories?: readonly string[];
  include?: readonly WorkspaceRoot['kind'][];
}

/**
 * Names each directory once, under the first kind that it has. Returns undefined without a working directory. Pages
 * and the main process get the same ids and revision for the same directories.
 */
export async function buildExecutionWorkspaceContext({
  chatId = '',
  subChatId = '',
  cwd,
  outputDirectory = '',
  userSelectedDirectories = [],
  include = ['output', 'additional'],
}: WorkspaceRequest): Promise<ExecutionWorkspaceContext | undefined> {
  const candidates: Pick<WorkspaceRoot, 'kind' | 'path'>[] = [
    { kind: 'primary', path: cwd },
    { kind: 'output', path: outputDirectory },
    ...userSelectedDirectories.map((path) => ({ kind: 'additional' as const, path })),
  ];
  const places = candidates
    .filter(({ kind }) => kind === 'primary' || include.includes(kind))
    .map(({ kind, path }) => ({ kind, path: normalizePath(path) }));
  if (places[0]!.path === '') return undefined;
  const roots: WorkspaceRoot[] = [];
  for (const { kind, path } of places) {
    if (path === '' || roots.some((root) => root.path === path)) continue;
    const id = kind === 'additional' ? `additional:${(await stableHash(path)).toString(36)}` : kind;
    roots.push({ id, kind, path });
  }
  const description = roots.map(({ id, kind, path }) => `${id}:${kind}:${path}`).join('|');
  const revision = await stableHash(description);
  const updatedAt = new Date().toISOString();
  return { chatId, subChatId, primaryRootId: 'primary', roots, revision, updatedAt };
}

/** Normalises an absolute POSIX or Windows path on any system. */
function normalizePath(text: string): string {
  if (text.trim() === '') return '';
  const isWindows = /^(?:[a-z]:[\\/]|\\\\)/i.test(text);
  const separator = isWindows ? '\\' : '/';
  const unified = isWindows ? text.replaceAll('/', '\\') : text;
  const [root = ''] = /^(?:[a-z]:\\|\\\\[^\\]+\\[^\\]+\\?|\/)/i.exec(unified) ?? [];
  const names: string[] = [];
  for (const name of unified.slice(root.length).split(separator)) {
    if (name === '..') names.pop();
    else if (name !== '' && name !== '.') names.push(name);
  }
  const start = root === '' || root.endsWith(separator) ? root : root + separator;
  return start + names.join(separator);
}

async function stableHash(text: string): Promise<number> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  const hex = Array.from(new Uint8Array(digest, 0, 6), (byte) =>
    byte.toString(16).padStart(2, '0'),
  );
  return Number.parseInt(hex.join(''), 16);
}
