import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { isSensitivePath } from '#main/lib/data/workspaces/authorize-path.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { PageServiceError } from './errors.ts';

export interface PageFile {
  /** The path within the page, with slashes. */
  path: string;
  source: string;
}

interface WalkRules {
  /** Names the content in errors. */
  label: string;
  isIgnored: (name: string, parent: string) => boolean;
  refusesLinks?: boolean;
}

const log = createCategoryLogger('Pages');
const toolFolders = new Set(['.git', '.npm', '.pnpm-store']);
const unservedFolders = new Set([...toolFolders, '.cache', '.hg', '.svn', 'node_modules']);
const buildFolders = new Set(['.next', '.nuxt']);
const secretFileName =
  /^(?:\.env\..+|.+\.env|\.(?:envrc|npmrc|pypirc|htpasswd|pgpass|dev\.vars)|id_(?:rsa|dsa|ecdsa|ed25519)|(?:credentials|secrets?|service-account.*)\.(?:json|ya?ml|toml)|.+\.(?:pem|key|p12|pfx|jks|keystore|ppk|kdbx))$/i;

/** Returns the session's own folder for its page, relative to its workspace. */
export function managedPagesDirectory(sessionId: string): string {
  return path.join('pages', `site-${sha256Hex(sessionId).slice(0, 8)}`);
}

/** Lists the regular files of a static page. Throws if one of them may hold a secret. */
function collectFiles(root: string): Promise<PageFile[]> {
  return walk(root, '', {
    label: 'Static page',
    isIgnored: (name, parent) =>
      unservedFolders.has(name) || (name === 'cache' && buildFolders.has(parent)),
  });
}

/** Like `collectFiles`, without the empty files. Throws if the size of a file cannot be read. */
export async function collectNonEmptyFiles(root: string, signal?: AbortSignal) {
  const files = await collectFiles(root);
  const kept: PageFile[] = [];
  for (const file of files) {
    signal?.throwIfAborted();
    if ((await stat(file.source)).size > 0) kept.push(file);
  }
  const skipped = files.length - kept.length;
  if (skipped > 0) {
    log.info('Pages static publish skipped empty files', { skipped, total: files.length });
  }
  return kept;
}

/** Lists the files of a dynamic page. Throws for a link or a file that may hold a secret. */
export function collectRuntimeFiles(root: string): Promise<PageFile[]> {
  const isIgnored = (name: string): boolean => toolFolders.has(name);
  return walk(root, '', { label: 'Dynamic runtime', isIgnored, refusesLinks: true });
}

async function walk(directory: string, prefix: string, rules: WalkRules): Promise<PageFile[]> {
  assertIdentityFileAccess(directory);
  const files: PageFile[] = [];
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const file = { path: prefix + entry.name, source: path.join(directory, entry.name) };
    if (entry.isSymbolicLink() && rules.refusesLinks) {
      throw new PageServiceError(`${rules.label} contains a symbolic link: ${file.path}`, 400);
    }
    if (entry.isFile()) {
      if (isSensitivePath(path.normalize(file.path)) || secretFileName.test(entry.name)) {
        throw new PageServiceError(`${rules.label} contains a sensitive file: ${file.path}`, 400);
      }
      assertIdentityFileAccess(file.source);
      files.push(file);
    } else if (isWalked(entry, path.basename(directory), rules)) {
      files.push(...(await walk(file.source, `${file.path}/`, rules)));
    }
  }
  return files;
}

function isWalked(entry: Dirent, parent: string, { isIgnored }: WalkRules): boolean {
  const isNestedPage = parent === 'pages' && /^site-[\da-f]{8}$/.test(entry.name);
  return entry.isDirectory() && !isNestedPage && !isIgnored(entry.name, parent);
}
