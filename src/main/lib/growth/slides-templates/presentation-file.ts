import { createWriteStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { CodedError } from '#shared/errors.ts';

const maxFileBytes = 200 * 1024 * 1024;
const maxEntries = 20_000;
const maxEntryBytes = 200 * 1024 * 1024;
const maxTotalBytes = 1024 * 1024 * 1024;
/** Only these parts are held in memory. */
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
  const [{ default: yauzl }, { default: yazl }] = await Promise.all([
    import('yauzl'),
    import('yazl'),
  ]);
  const refuse = (cause?: unknown): never => {
    throw new CodedError('SLIDES_TEMPLATE_FILE_INVALID', { cause });
  };
  const zip = await yauzl.openPromise(source, { autoClose: false }).catch(refuse);
  const copy = new yazl.ZipFile();
  const abort = new AbortController();
  const output = createWriteStream(target, { flags: 'wx', mode: 0o600 });
  const writing = pipeline(copy.outputStream, output, { signal: abort.signal });
  // A failure of the reading is reported instead.
  writing.catch(() => {});
  const failReading = (error: unknown): void => abort.abort(error);
  copy.on('error', failReading);
  let colors: Record<string, string> | undefined;
  let isPresentation = false;
  let total = 0;
  try {
    if (zip.fileSize > maxFileBytes || zip.entryCount > maxEntries) refuse();
    for await (const entry of zip.eachEntry()) {
      const { fileName: name, uncompressedSize: size } = entry;
      total += size;
      if (name.endsWith('/')) continue;
      if (size > maxEntryBytes || total > maxTotalBytes) refuse();
      const isRead = name === contentTypesPart || name === themePart;
      if (!isRead || size > maxPartBytes) {
        copy.addReadStreamLazy(name, { compressionLevel: 6 }, (callback) => {
          zip.openReadStream(entry, (error, stream) => {
            stream?.on('error', failReading);
            callback(error, stream);
          });
        });
        continue;
      }
      let content = await buffer(await zip.openReadStreamPromise(entry));
      if (name === themePart) colors = readThemeColors(content.toString('utf8'));
      else {
        const types = content.toString('utf8').replaceAll(templateType, presentationType);
        isPresentation = types.includes(presentationType) && !/macroEnabled|vbaProject/.test(types);
        content = Buffer.from(types);
      }
      copy.addBuffer(content, name, { compressionLevel: 6 });
    }
    if (!isPresentation) refuse();
    copy.end();
    await writing;
    return colors ?? {};
  } catch (error) {
    abort.abort();
    if (error instanceof CodedError) throw error;
    return refuse(error);
  } finally {
    zip.close();
  }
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
