import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  authorizeExistingPath,
  isSensitivePath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { assertUnmoved, readJudgedFile } from '#platform/system/judged-path.ts';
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
  /** The files as they were when they were checked, so that nothing else can be published. */
  files: { path: string; content: Buffer }[];
  entrypoint?: string;
}

const htmlFile = /\.(?:html?|xhtml)$/i;
const ideograph = /[\u4E00-\u9FFF]/;
const titleSearchLength = 65_536;

/** Checks what is to be published and reads it. Nothing leaves the computer here. */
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
  const listed = await (isSingleFile ? listSingleFile(settings) : listDirectory(settings));
  const first = entrypoint ?? 'index.html';
  if (!listed.some((file) => file.path === first)) {
    throw new PageServiceError(`The page has no ${first}, or it is empty`, 400);
  }
  await assertWithinLimits(listed);
  const files = await readFiles(listed, settings.signal);
  const start = files.find((file) => file.path === first)!;
  const name = resolvePageName(settings.name, start);
  return { name, files, entrypoint };
}

/** Throws if a file cannot be read, or if a link has taken the place of a file or folder that was checked. */
async function readFiles(listed: PageFile[], signal?: AbortSignal): Promise<PageContent['files']> {
  const files: PageContent['files'] = [];
  for (const { path: name, source } of listed) {
    files.push({ path: name, content: await readJudgedFile(await assertUnmoved(source), signal) });
  }
  return files;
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
export function resolvePageName(
  requested: string | undefined,
  { path: file, content }: PageContent['files'][number],
): string {
  const name = normalizePageName(requested);
  if (!htmlFile.test(file)) return name;
  const html = content.toString('utf8', 0, titleSearchLength * 3).slice(0, titleSearchLength);
  const isChinese = /<html\b[^<>]*\slang\s*=\s*["']?zh(?:[-_][\w-]+)?["'\s>]/i.test(html);
  const title = (/<title\b[^<>]*>(.*?)(?:<\/title>|$)/is.exec(html)?.[1] ?? '')
    .replaceAll(/<[^<>]*>/g, '')
    .replaceAll(/&(?:nbsp|amp|lt|gt|quot|apos|#39);/gi, ' ');
  return isChinese && ideograph.test(title) && !ideograph.test(name)
    ? normalizePageName(title)
    : name;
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
