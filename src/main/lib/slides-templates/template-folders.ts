import { mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getSlidesTemplatesPath } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import {
  inspectContainedDirectory,
  inspectContainedFile,
  readContainedFile,
} from '#main/lib/system/contained-files.ts';
import { CodedError } from '#shared/errors.ts';
import { templateNameSchema } from '#shared/slides-templates/records.ts';
import { parseJson } from '#shared/json.ts';

const maxTextBytes = 256 * 1024;
const maxPageBytes = 8 * 1024 * 1024;
const maxThumbnailBytes = 1024 * 1024;

export const descriptionFile = 'TEMPLATE.md';
export const designFile = 'template.json';
export const thumbnailFile = 'thumbnail.png';

export interface TemplateEntry {
  name: string;
  /** The real path of the template's folder. */
  path: string;
  source: 'user' | 'builtin';
}

const colorSchema = z.string().regex(/^#[\da-f]{3,8}$/i);

const designSchema = z.object({
  theme: z
    .object({ colors: z.record(z.string(), z.unknown()).default({}) })
    .default({ colors: {} }),
  referenceSlides: z.array(z.object({ file: z.string() })).default([]),
});

/** Returns the templates that ship with the application. They are never changed. */
export function getBuiltinTemplatesRoot(): string {
  return path.join(applicationDirectory(), 'resources/builtin-templates');
}

/** Returns the folder of the current identity's own templates, which it creates if necessary. */
export async function ensureTemplatesRoot(): Promise<string> {
  const root = getSlidesTemplatesPath();
  await mkdir(root, { recursive: true, mode: 0o700 });
  return root;
}

export function assertValidTemplateName(name: string): void {
  if (templateNameSchema.safeParse(name).data !== name) {
    throw new CodedError('SLIDES_TEMPLATE_NAME_INVALID');
  }
}

/** Returns the user's templates and then those of the application that have no namesake among them. */
export async function listTemplateDirs(): Promise<TemplateEntry[]> {
  const own = await listFolders(await ensureTemplatesRoot(), 'user');
  const taken = new Set(own.map(({ name }) => name));
  const builtin = await listFolders(getBuiltinTemplatesRoot(), 'builtin');
  return [...own, ...builtin.filter(({ name }) => !taken.has(name))];
}

/** Returns the drafts. Their names begin with one dot, and those of unfinished folders with two. */
export async function listDrafts(): Promise<TemplateEntry[]> {
  const folders = await listFolders(await ensureTemplatesRoot(), 'user', true);
  return folders.filter(({ name }) => !name.startsWith('..'));
}

async function listFolders(
  root: string,
  source: TemplateEntry['source'],
  isDraft = false,
): Promise<TemplateEntry[]> {
  const names = await readdir(root).catch(() => []);
  const entries = names
    .filter((name) => name.startsWith('.') === isDraft)
    .map(async (name): Promise<TemplateEntry[]> => {
      const directory = await inspectContainedDirectory(root, name).catch(() => undefined);
      return directory ? [{ name, path: directory, source }] : [];
    });
  return (await Promise.all(entries)).flat();
}

/** Returns the template that a name stands for: the user's own before one of the application. */
export async function resolveTemplateDir(name: string): Promise<TemplateEntry | null> {
  assertValidTemplateName(name);
  const candidates = [
    ['user', await ensureTemplatesRoot()],
    ['builtin', getBuiltinTemplatesRoot()],
  ] as const;
  for (const [source, root] of candidates) {
    const directory = await inspectContainedDirectory(root, name).catch(() => undefined);
    if (directory) return { name, path: directory, source };
  }
  return null;
}

/** Returns the name that a draft gets as a template. */
export function readDraftName(draftName: string): string {
  const name = draftName.slice(1);
  if (!draftName.startsWith('.')) throw new CodedError('SLIDES_TEMPLATE_NAME_INVALID');
  assertValidTemplateName(name);
  return name;
}

/** Returns the fields of the block between "---" lines with which a document begins, or null. */
export function parseFrontmatter(text: string): Record<string, string | string[]> | null {
  const match = /^---\r?\n(?:([^]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/.exec(text);
  if (!match) return null;
  const [, block = ''] = match;
  const fields = new Map<string, string | string[]>();
  for (const line of block.split(/\r?\n/)) {
    const colon = line.indexOf(':');
    if (colon < 0) continue;
    const value = line.slice(colon + 1).trim();
    const isList = value.startsWith('[') && value.endsWith(']');
    const items = () =>
      value
        .slice(1, -1)
        .split(',')
        .map((item) => item.trim());
    fields.set(line.slice(0, colon).trim(), isList ? items().filter(Boolean) : value);
  }
  return Object.fromEntries(fields);
}

/** Returns the template's description as it is written, or "". */
export async function readDescription({
  path: directory,
}: Pick<TemplateEntry, 'path'>): Promise<string> {
  return (await readText(directory, descriptionFile)) ?? '';
}

/** Returns the template's colours and the paths of its sample pages. A missing or damaged file gives none. */
export async function readDesign({ path: directory }: TemplateEntry) {
  const text = await readText(directory, designFile);
  const { theme, referenceSlides } = designSchema.safeParse(parseJson(text ?? '')).data ?? {
    theme: { colors: {} },
    referenceSlides: [],
  };
  const colors = Object.entries(theme.colors).flatMap(([name, value]) => {
    const { data } = colorSchema.safeParse(value);
    return data ? [[name, data] as const] : [];
  });
  return {
    colors: new Map(colors),
    pages: referenceSlides.map(({ file }) => file).filter(isReferencePath),
  };
}

/** Returns the preview image as an address that a page can load. */
export async function resolveTemplateThumbnailUrl({
  path: directory,
}: TemplateEntry): Promise<string | undefined> {
  const image = await readContainedFile(directory, thumbnailFile, maxThumbnailBytes).catch(
    () => undefined,
  );
  return image && `data:image/png;base64,${image.toString('base64')}`;
}

/** Returns a sample page, fitted to its frame, or null. Show it without scripts and network all the same. */
export async function readReferenceHtml(
  name: string,
  relativePath: string,
): Promise<string | null> {
  assertReferencePath(relativePath);
  const template = await resolveTemplateDir(name);
  return template && readPage(template.path, relativePath);
}

/** Does the same for a draft. */
export async function readDraftReferenceHtml(
  draftName: string,
  relativePath: string,
): Promise<string | null> {
  assertReferencePath(relativePath);
  readDraftName(draftName);
  return readPage(path.join(await ensureTemplatesRoot(), draftName), relativePath);
}

async function readPage(directory: string, relativePath: string): Promise<string | null> {
  const page = await readText(directory, relativePath, maxPageBytes);
  return page ? sanitizeHtmlForPreview(page) : null;
}

function assertReferencePath(relativePath: string): void {
  if (isReferencePath(relativePath)) return;
  const message = `Invalid reference path: '${relativePath}'.`;
  throw new CodedError('SLIDES_TEMPLATE_PATH_INVALID', { message });
}

/** Returns the size of a file of the template, or undefined if there is none. */
export async function findTemplateFile(
  { path: directory }: TemplateEntry,
  name: string,
): Promise<{ path: string; size: number } | undefined> {
  const file = await inspectContainedFile(directory, name).catch(() => undefined);
  return file && { path: file.absolute, size: file.size };
}

function isReferencePath(relativePath: string): boolean {
  return !relativePath.includes('..') && !relativePath.startsWith('/');
}

async function readText(
  directory: string,
  name: string,
  maxBytes = maxTextBytes,
): Promise<string | undefined> {
  const bytes = await readContainedFile(directory, name, maxBytes).catch(() => undefined);
  return bytes?.toString('utf8');
}

const previewStyle = `<style data-dovri-slides-preview>
html, body, deck-stage, .slide { width: 100vw !important; height: 100vh !important; min-width: 100% !important; min-height: 100% !important; margin: 0 !important; overflow: hidden !important; }
.slide { box-sizing: border-box !important; }
deck-stage { display: block !important; }
</style>`;

/** Shows the first slide of a page in the size of its frame. This makes no page safe. */
export function sanitizeHtmlForPreview(html: string): string {
  const plain = removeAll(removeAll(html, /<script\b/gi, /<\/script\s*>/gi), /@font-face/gi, /\}/g);
  const shown = plain.replace(
    /(<section\b[^<>]*?\sclass\s*=\s*)(["'])([^"'<>]*)\2/i,
    (all, start: string, quote: string, classes: string) => {
      const names = classes.split(/\s+/);
      const isHidden = names.includes('slide') && !names.includes('is-active');
      return isHidden ? `${start}${quote}${classes} is-active${quote}` : all;
    },
  );
  const end = shown.indexOf('</head>');
  if (end < 0) return `${previewStyle}\n${shown}`;
  return shown.slice(0, end) + previewStyle + shown.slice(end);
}

/** Removes each part from a match of `start` to the next one of `end`. One expression for both could take minutes. */
function removeAll(text: string, start: RegExp, end: RegExp): string {
  let [result, position] = ['', 0];
  for (;;) {
    start.lastIndex = position;
    const first = start.exec(text);
    end.lastIndex = start.lastIndex;
    const last = first && end.exec(text);
    if (!last) return result + text.slice(position);
    result += text.slice(position, first.index);
    position = end.lastIndex;
  }
}
