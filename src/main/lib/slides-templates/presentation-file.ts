import { createWriteStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { Archive } from '#platform/reader-process/archive.ts';
import { CodedError } from '#shared/errors.ts';

const maxFileBytes = 200 * 1024 * 1024;
const limits = { maxEntries: 20_000, maxBytes: 1024 * 1024 * 1024 };
/** Only two parts are held in memory. */
const maxPartBytes = 4 * 1024 * 1024;

const contentTypesPart = '[Content_Types].xml';
const themePart = 'ppt/theme/theme1.xml';
const presentationType =
  'application/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml';
const templateType =
  'application/vnd.openxmlformats-officedocument.presentationml.template.main+xml';

/**
 * Copies a presentation or a PowerPoint template (.potx) as a presentation, and returns its theme's colours. Throws
 * `SLIDES_TEMPLATE_FILE_INVALID` for any other file, and for one with macros. The target must not exist.
 */
export async function copyPresentation(
  source: string,
  target: string,
): Promise<Record<string, string>> {
  return copyParts(source, target).catch((cause: unknown) => {
    throw new CodedError('SLIDES_TEMPLATE_FILE_INVALID', { cause });
  });
}

async function copyParts(source: string, target: string): Promise<Record<string, string>> {
  const { size } = await stat(source);
  if (size > maxFileBytes) throw new Error('The file is too large');
  const archive = await Archive.open(source, limits);
  const parts = archive.entries.filter(({ name }) => !name.endsWith('/'));
  const readPart = async (part: string): Promise<string> => {
    const entry = parts.find(({ name }) => name === part);
    const isRead = entry && entry.size <= maxPartBytes;
    return isRead ? (await archive.read(entry)).toString() : '';
  };
  const types = (await readPart(contentTypesPart)).replaceAll(templateType, presentationType);
  if (!types.includes(presentationType) || /macroEnabled|vbaProject/.test(types)) {
    throw new Error('The file is no presentation, or has macros');
  }
  const { default: yazl } = await import('yazl');
  await withTemporaryDirectory('presentation-', async (directory) => {
    const files = parts.map((entry) => [entry, String(entry.index)] as const);
    await archive.unpack(directory, files);
    const copy = new yazl.ZipFile();
    for (const [{ name }, file] of files) {
      if (name === contentTypesPart) copy.addBuffer(Buffer.from(types), name);
      else copy.addFile(path.join(directory, file), name);
    }
    copy.end();
    await pipeline(copy.outputStream, createWriteStream(target, { flags: 'wx', mode: 0o600 }));
  });
  return readThemeColors(await readPart(themePart));
}

const colorNames = { background: 'lt1', text: 'dk1', primary: 'accent1', accent: 'accent2' };

function readThemeColors(theme: string): Record<string, string> {
  const colors = Object.entries(colorNames).flatMap(([name, element]) => {
    const start = theme.indexOf(`<a:${element}>`);
    const content = start < 0 ? '' : theme.slice(start, start + 300).split(`</a:${element}>`)[0]!;
    const [, value] = /\b(?:val|lastClr)="([\dA-Fa-f]{6})"/.exec(content) ?? [];
    return value ? [[name, `#${value.toUpperCase()}`]] : [];
  });
  return Object.fromEntries(colors) as Record<string, string>;
}
