import { open, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  authorizeExistingPath,
  isSensitivePath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { MAX_PAGE_BYTES, MAX_PAGE_FILES, type PageCategory } from '#shared/pages/records.ts';
import { PageServiceError } from './errors.ts';
import {
  collectNonEmptyFiles,
  collectRuntimeFiles,
  managedPagesDirectory,
  type PageFile,
} from './page-files.ts';
import { normalizePageName } from './page-records.ts';

export interface ContentSettings {
  sessionId: string;
  workspace: string;
  /** One HTML file in the workspace, or the session's Pages directory. */
  filePath: string;
  category: PageCategory;
  name?: string;
  dynamicPageEntrypoint?: string;
  dynamicPageCommand?: string[];
  signal?: AbortSignal;
}

export interface PageContent {
  name: string;
  files: PageFile[];
  entrypoint?: string;
}

const htmlFile = /\.(?:html?|xhtml)$/i;
const ideograph = /[\u4E00-\u9FFF]/;
const titleSearchLength = 65_536;

/** Checks what is to be published and lists its files. Nothing leaves the computer here. */
export async function resolvePageContent(
  settings: ContentSettings,
  isDirectoryPublishEnabled: boolean,
): Promise<PageContent> {
  const isSingleFile = settings.category === 'static' && htmlFile.test(settings.filePath);
  if (!isSingleFile && !isDirectoryPublishEnabled) {
    throw new PageServiceError('Only a single HTML file can be published', 403);
  }
  const entrypoint =
    settings.category === 'dynamic' ? resolveDynamicEntrypoint(settings) : undefined;
  const files = await (isSingleFile ? listSingleFile(settings) : listDirectory(settings));
  const first = entrypoint ?? 'index.html';
  const start = files.find((file) => file.path === first);
  if (!start) throw new PageServiceError(`The page has no ${first}, or it is empty`, 400);
  await assertWithinLimits(files);
  const name = await resolvePageName(settings.name, start.source, settings.signal);
  return { name, files, entrypoint };
}

/** Reads the files for the upload. One that cannot be read fails the publication. */
export async function encodeFiles(files: PageFile[], signal?: AbortSignal) {
  const encoded = [];
  for (const file of files) {
    const base64 = await readFile(file.source, { encoding: 'base64', signal });
    encoded.push({ path: file.path, base64 });
  }
  return encoded;
}

async function listSingleFile({ filePath, workspace }: ContentSettings): Promise<PageFile[]> {
  const source = await authorizeExistingPath(filePath, [workspace]);
  assertIdentityFileAccess(source);
  // A link with the name of a page may lead to any other file.
  if (!htmlFile.test(source) || isSensitivePath(path.relative(await realpath(workspace), source))) {
    throw new PageServiceError('The file is not a web page', 400);
  }
  const stats = await stat(source);
  return stats.isFile() && stats.size > 0 ? [{ path: 'index.html', source }] : [];
}

async function listDirectory(settings: ContentSettings): Promise<PageFile[]> {
  const root = await resolveManagedPublishDirectory(settings, settings.workspace);
  return settings.category === 'dynamic'
    ? collectRuntimeFiles(root)
    : collectNonEmptyFiles(root, settings.signal);
}

async function assertWithinLimits(files: PageFile[]): Promise<void> {
  if (files.length <= MAX_PAGE_FILES) {
    const stats = await Promise.all(files.map(({ source }) => stat(source)));
    if (stats.reduce((sum, { size }) => sum + size, 0) <= MAX_PAGE_BYTES) return;
  }
  const limits = `${MAX_PAGE_FILES} files and ${MAX_PAGE_BYTES / 1024 ** 2} MB`;
  throw new PageServiceError(`A page may have at most ${limits}`, 413);
}

/** Returns the real path of the folder, which must be the session's own Pages directory. */
async function resolveManagedPublishDirectory(
  { filePath, sessionId }: Pick<ContentSettings, 'filePath' | 'sessionId'>,
  workspace: string,
): Promise<string> {
  const resolve = async (file: string) =>
    path.isAbsolute(file) ? realpath(file).catch(() => undefined) : undefined;
  const [directory, root] = await Promise.all([resolve(filePath), resolve(workspace)]);
  if (root && directory === path.join(root, managedPagesDirectory(sessionId))) return directory;
  const message = "publish_dir must be the current session's Pages directory inside its workspace";
  throw new PageServiceError(message, 400, 'invalid-pages-publish-directory');
}

/** Returns the requested name, unless a Chinese page was given a name in another script: then its title. */
export async function resolvePageName(
  requested: string | undefined,
  filePath: string,
  signal?: AbortSignal,
): Promise<string> {
  const name = normalizePageName(requested);
  if (!htmlFile.test(filePath)) return name;
  const html = await readStart(filePath).catch(() => '');
  signal?.throwIfAborted();
  const isChinese = /<html\b[^>]*\slang\s*=\s*["']?zh(?:[-_][\w-]+)?["'\s>]/i.test(html);
  const title = (/<title\b[^>]*>(.*?)<\/title>/is.exec(html)?.[1] ?? '')
    .replaceAll(/<[^>]*>/g, '')
    .replaceAll(/&(?:nbsp|amp|lt|gt|quot|apos|#39);/gi, ' ');
  return isChinese && ideograph.test(title) && !ideograph.test(name)
    ? normalizePageName(title)
    : name;
}

async function readStart(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(titleSearchLength * 3));
    return buffer.toString('utf8', 0, bytesRead).slice(0, titleSearchLength);
  } finally {
    await handle.close();
  }
}

export function resolveDynamicEntrypoint({
  dynamicPageEntrypoint,
  dynamicPageCommand: [program, script] = [],
}: Pick<ContentSettings, 'dynamicPageEntrypoint' | 'dynamicPageCommand'>): string {
  const given = dynamicPageEntrypoint ?? (program === 'node' ? script : undefined) ?? 'server.js';
  const entrypoint = given.replaceAll('\\', '/').replace(/^\.\//, '');
  const isRelative = !/^(?:\/|[a-z]:)/i.test(entrypoint) && !entrypoint.split('/').includes('..');
  if (isRelative && /\.[cm]?js$/.test(entrypoint)) return entrypoint;
  const message = 'Dynamic Pages requires a relative .js, .mjs, or .cjs entrypoint';
  throw new PageServiceError(message, 400);
}
