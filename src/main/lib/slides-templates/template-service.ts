import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import {
  inspectContainedDirectory,
  listContainedFiles,
  readContainedFile,
} from '#main/lib/system/contained-files.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import type { Dialogs } from '#platform/shell/api.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { cutText } from '#shared/cut-text.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import {
  presentationFile,
  type SlidesTemplate,
  templateNameSchema,
} from '#shared/slides-templates/records.ts';
import { copyPresentation } from './presentation-file.ts';
import {
  assertValidTemplateName,
  descriptionFile,
  designFile,
  ensureTemplatesRoot,
  findTemplateFile,
  listDrafts,
  listTemplateDirs,
  parseFrontmatter,
  readDescription,
  readDesign,
  readDraftName,
  resolveTemplateDir,
  resolveTemplateThumbnailUrl,
  type TemplateEntry,
  thumbnailFile,
} from './template-folders.ts';

const log = createCategoryLogger('SlidesTemplates');

const maxFileBytes = 200 * 1024 * 1024;
const maxFolderFiles = 200;
const maxFolderBytes = 64 * 1024 * 1024;
const swatchNames = ['background', 'primary', 'accent', 'text'];

interface Deps {
  dialogs: () => Pick<Dialogs, 'open' | 'save'>;
  /** Returns a picture of the first slide as PNG, if one can be made. */
  drawFirstSlide: (file: string) => Promise<Buffer | undefined>;
}

/** What a draft is made from, and further fields of its description. */
type DraftSource = ({ file: string } | { folder: string }) & { fields?: Record<string, string> };

interface DialogTexts {
  dialogTitle?: string;
  filterName?: string;
}

/** Manages the slides templates of the current identity and those of the application. */
export class TemplateService {
  readonly #deps: Deps;
  readonly #drafts = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  listForSelector(locale: string): Promise<SlidesTemplate[]> {
    return describeAll(listTemplateDirs(), locale);
  }

  /** Asks for a presentation and adds a template made from it. Returns its name, or null if the user cancelled. */
  async add({ dialogTitle, filterName = 'PowerPoint' }: DialogTexts = {}): Promise<string | null> {
    const [source] = await this.#deps.dialogs().open(null, {
      kind: 'file',
      title: dialogTitle,
      filters: [{ name: filterName, extensions: ['pptx', 'potx'] }],
    });
    return source === undefined ? null : this.addFile(source);
  }

  /** Adds a template made from a presentation. Returns its name. */
  addFile(source: string): Promise<string> {
    return this.#drafts.run('draft', async () => {
      assertIdentityFileAccess(source);
      const name = await findFreeName(path.parse(source).name, true);
      return this.commitTemplateDraft(await this.#writeDraft(name, { file: source }));
    });
  }

  /**
   * Makes a draft from a presentation, or from a folder with the files of a template. It replaces an earlier draft of
   * the same name. Returns its name, which begins with a dot.
   */
  createDraft(name: string, source: DraftSource): Promise<string> {
    return this.#drafts.run('draft', async () =>
      this.#writeDraft(await findFreeName(name, false), source),
    );
  }

  listDrafts(locale: string): Promise<SlidesTemplate[]> {
    return describeAll(listDrafts(), locale);
  }

  async #writeDraft(name: string, source: DraftSource): Promise<string> {
    assertValidTemplateName(name);
    const root = await ensureTemplatesRoot();
    await removeUnfinished(root);
    const directory = path.join(root, unfinishedName());
    await mkdir(directory, { mode: 0o700 });
    try {
      if ('file' in source) await this.#fillFromPresentation(directory, source.file);
      else await copyFolder(source.folder, directory);
      if (!(await readDescription({ path: directory }))) {
        const fields = { name, updated_at: new Date().toISOString(), ...source.fields };
        const lines = Object.entries(fields).map(([key, value]) => `${key}: ${toOneLine(value)}`);
        await writeFile(path.join(directory, descriptionFile), `---\n${lines.join('\n')}\n---\n`);
      }
      requireChatIdentityScope();
      const earlier = await findOwn(root, `.${name}`);
      if (earlier) await removeFolder(earlier);
      await renameWithRetry(directory, path.join(root, `.${name}`));
      return `.${name}`;
    } catch (error) {
      await rm(directory, { recursive: true, force: true });
      throw error;
    }
  }

  async #fillFromPresentation(directory: string, source: string): Promise<void> {
    const presentation = path.join(directory, presentationFile);
    const colors = await copyPresentation(source, presentation);
    const thumbnail = await this.#deps.drawFirstSlide(presentation).catch((error: unknown) => {
      log.warn('Failed to draw a slides template', { error: errorMessage(error) });
      return undefined;
    });
    if (thumbnail) await writeFile(path.join(directory, thumbnailFile), thumbnail);
    const design = { theme: { colors }, referenceSlides: [] };
    await writeFile(path.join(directory, designFile), JSON.stringify(design, undefined, 2));
  }

  /** Turns a draft, whose name begins with a dot, into a template. Returns its name. */
  async commitTemplateDraft(draftName: string): Promise<string> {
    const name = readDraftName(draftName);
    await moveFolder(await requireDraft(draftName), name);
    return name;
  }

  async discardDraft(draftName: string): Promise<void> {
    const directory = await requireDraft(draftName);
    requireChatIdentityScope();
    await removeFolder(directory);
  }

  async deleteTemplate(name: string): Promise<void> {
    const directory = await requireOwn(name, 'deleted');
    requireChatIdentityScope();
    await removeFolder(directory);
  }

  async renameTemplate(from: string, to: string): Promise<void> {
    assertValidTemplateName(to);
    const directory = await requireOwn(from, 'renamed');
    if (from !== to) await moveFolder(directory, to);
  }

  /** Saves the template as an archive where the user wants it. Links are refused, so nothing else gets into it. */
  async exportTemplate(
    name: string,
    { dialogTitle = 'Export Slides Template', filterName = 'Slides Template' }: DialogTexts = {},
  ): Promise<{ zipPath: string; fileName: string }> {
    const template = await resolveTemplateDir(name);
    if (!template) throw notFound(name);
    const fileName = `${name}.slides-template.zip`;
    const zipPath = await this.#deps.dialogs().save(null, {
      title: dialogTitle,
      name: fileName,
      start: getDownloadsDirectory(),
      filters: [{ name: filterName, extensions: ['zip'] }],
    });
    if (!zipPath) throw failure('SLIDES_TEMPLATE_EXPORT_CANCELLED', 'Export cancelled.');
    requireChatIdentityScope();
    assertIdentityFileAccess(path.dirname(zipPath));
    const files = await listContainedFiles(template.path);
    const { default: yazl } = await import('yazl');
    const zip = new yazl.ZipFile();
    for (const file of files.keys()) {
      const content = await readContainedFile(template.path, file, maxFileBytes);
      zip.addBuffer(content, `${name}/${file}`, { compressionLevel: 9 });
    }
    zip.end();
    await pipeline(zip.outputStream, createWriteStream(zipPath, { mode: 0o600 }));
    log.info('Template exported', { name, zipPath });
    return { zipPath, fileName };
  }
}

async function describeAll(
  entries: Promise<TemplateEntry[]>,
  locale: string,
): Promise<SlidesTemplate[]> {
  const templates = await Promise.all(
    (await entries).map((entry) => describeTemplate(entry, locale)),
  );
  return templates.filter((template) => template !== undefined);
}

async function describeTemplate(
  entry: TemplateEntry,
  locale: string,
): Promise<SlidesTemplate | undefined> {
  const [description, design, imageUrl, presentation, document] = await Promise.all([
    readDescription(entry),
    readDesign(entry),
    resolveTemplateThumbnailUrl(entry),
    findTemplateFile(entry, presentationFile),
    findTemplateFile(entry, descriptionFile),
  ]);
  const attachment = presentation ?? document;
  if (!attachment) return undefined;
  const fields = parseFrontmatter(description) ?? {};
  const read = (name: string): string | undefined => {
    const value = fields[name];
    return typeof value === 'string' && value ? value : undefined;
  };
  const isChinese = locale.toLowerCase().startsWith('zh');
  return {
    id: entry.name,
    titleKey: entry.source === 'builtin' ? read('title_key') : undefined,
    descriptionKey: read('description_key'),
    title: entry.name.replace(/^\./, ''),
    description: (isChinese ? read('description_zh') : undefined) ?? read('description'),
    source: entry.source,
    preview: {
      imageUrl,
      swatches: swatchNames.flatMap((name) => design.colors.get(name) ?? []),
      htmlPreviewPaths: design.pages,
    },
    attachment,
    hasPresentation: presentation !== undefined,
  };
}

/** Returns a name that fits the wanted one and that no template has and, unless it may replace one, no draft. */
async function findFreeName(wanted: string, keepsDrafts: boolean): Promise<string> {
  const plain = wanted
    .normalize()
    .replaceAll(/[\s\\/:*?"<>|\p{Cc}]+/gu, ' ')
    .replace(/^[\s.]+/, '');
  const cut = cutText(plain, 70).replace(/(?<![\s.])[\s.]+$/, '');
  const base = templateNameSchema.safeParse(cut).success ? cut : `Template ${cut}`.trim();
  const templates = [...(await listTemplateDirs()), ...(keepsDrafts ? await listDrafts() : [])];
  const taken = new Set(templates.map((each) => each.name.replace(/^\./, '').toLowerCase()));
  let name = base;
  for (let number = 2; taken.has(name.toLowerCase()); number += 1) name = `${base} ${number}`;
  return name;
}

/** Copies what an agent has written. Links are refused, so nothing else gets into the template. */
async function copyFolder(source: string, directory: string): Promise<void> {
  const files = await listContainedFiles(source, maxFolderFiles);
  const total = Array.from(files.values()).reduce((sum, size) => sum + size, 0);
  if (total > maxFolderBytes) throw new CodedError('SLIDES_TEMPLATE_FILE_INVALID');
  for (const file of files.keys()) {
    const content = await readContainedFile(source, file, maxFolderBytes);
    const target = path.join(directory, ...file.split('/'));
    await mkdir(path.dirname(target), { recursive: true });
    await writeFile(target, content, { mode: 0o600 });
  }
}

function findOwn(root: string, name: string): Promise<string | undefined> {
  return inspectContainedDirectory(root, name).catch(() => undefined);
}

/** Returns the folder of the user's own template. Throws for one of the application and for a missing one. */
async function requireOwn(name: string, change: 'deleted' | 'renamed'): Promise<string> {
  assertValidTemplateName(name);
  const directory = await findOwn(await ensureTemplatesRoot(), name);
  if (directory) return directory;
  if (!(await resolveTemplateDir(name))) throw notFound(name);
  const message = `Template '${name}' is readonly and cannot be ${change}.`;
  throw failure('SLIDES_TEMPLATE_READONLY', message);
}

async function requireDraft(draftName: string): Promise<string> {
  readDraftName(draftName);
  const draft = await findOwn(await ensureTemplatesRoot(), draftName);
  if (draft) return draft;
  throw failure('SLIDES_TEMPLATE_NOT_FOUND', `Template draft '${draftName}' not found.`);
}

/** Returns a name for a folder that is still being written or removed. `listDrafts` skips it. */
function unfinishedName(): string {
  return `..${randomUUID()}`;
}

/** Removes what a crash has left. */
async function removeUnfinished(root: string): Promise<void> {
  const names = (await readdir(root)).filter((name) => name.startsWith('..'));
  await Promise.all(names.map((name) => rm(path.join(root, name), { recursive: true })));
}

/** Removes the folder whole or, if another program still uses it, not at all. */
async function removeFolder(directory: string): Promise<void> {
  const removed = path.join(path.dirname(directory), unfinishedName());
  await renameWithRetry(directory, removed);
  await rm(removed, { recursive: true });
}

/** Gives a template its new name, in its description too. */
async function moveFolder(directory: string, name: string): Promise<void> {
  const root = path.dirname(directory);
  const target = path.join(root, name);
  // Some disks ignore case, so that only the folder itself may have a name that differs in nothing else.
  const isTaken = (await readdir(root)).some(
    (other) => other.toLowerCase() === name.toLowerCase() && path.join(root, other) !== directory,
  );
  if (isTaken) throw failure('SLIDES_TEMPLATE_EXISTS', `Template '${name}' already exists.`);
  requireChatIdentityScope();
  await renameWithRetry(directory, target);
  const text = await readDescription({ path: target });
  if (!text) return;
  const changed = text
    .replace(/^(name:[ \t]*).*$/m, (_line, start: string) => start + name)
    .replace(
      /^(updated_at:[ \t]*).*$/m,
      (_line, start: string) => start + new Date().toISOString(),
    );
  await writeFileAtomic(path.join(target, descriptionFile), changed);
}

function toOneLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}

function notFound(name: string): CodedError {
  return failure('SLIDES_TEMPLATE_NOT_FOUND', `Template '${name}' not found.`);
}

function failure(
  code:
    | 'SLIDES_TEMPLATE_NOT_FOUND'
    | 'SLIDES_TEMPLATE_EXISTS'
    | 'SLIDES_TEMPLATE_READONLY'
    | 'SLIDES_TEMPLATE_EXPORT_CANCELLED',
  message: string,
): CodedError {
  return new CodedError(code, { message });
}
