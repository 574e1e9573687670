import { execFile } from 'node:child_process';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { gunzipSync } from 'node:zlib';
import { XMLSerializer } from '@xmldom/xmldom';
import { zipSync } from 'fflate';
import { unpack } from '../ooxml/archive.ts';
import { attribute, children, parseXml, remove } from '../ooxml/xml.ts';
import { assertMayWrite, type Command } from './command-line.ts';
import { readInputFile, writeOutputFile } from './files.ts';
import { InputError } from './input-error.ts';

const execute = promisify(execFile);

const windowsPrograms = process.env.ProgramFiles ?? 'C:/Program Files';
const officeFolders = [
  '/usr/bin',
  '/usr/lib/libreoffice/program',
  '/snap/bin',
  '/Applications/LibreOffice.app/Contents/MacOS',
  `${windowsPrograms}/LibreOffice/program`,
];

/** A document must neither run macros nor show files and websites that it links to. No server answers at this proxy. */
const officeSettings = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
${[
  ['Office.Common/Security/Scripting', 'BlockUntrustedRefererLinks', 'true'],
  ['Office.Common/Security/Scripting', 'DisableMacrosExecution', 'true'],
  ['Office.Writer/Content/Update', 'Link', '2'],
  ['Inet/Settings', 'ooInetProxyType', '2'],
  ['Inet/Settings', 'ooInetNoProxy', ''],
  ...['HTTP', 'HTTPS'].flatMap((protocol) => [
    ['Inet/Settings', `ooInet${protocol}ProxyName`, '127.0.0.1'],
    ['Inet/Settings', `ooInet${protocol}ProxyPort`, '1'],
  ]),
]
  .map(
    ([node, name, value]) =>
      `<item oor:path="/org.openoffice.${node}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
  )
  .join('\n')}
</oor:items>`;

/**
 * Adds fonts with the widths of Calibri and Cambria. Without them, lines and pages would end elsewhere than in Word.
 * LibreOffice brings them itself, except where a Linux distribution has packaged it.
 */
const fontSettings = `<?xml version="1.0"?>
<fontconfig>
  <include ignore_missing="yes">/etc/fonts/fonts.conf</include>
  <dir>${path.join(import.meta.dirname, '../../pdf/fonts')}</dir>
</fontconfig>`;

/** A link to a website stays one in a PDF file. */
const webAddress = /^(?:https?|mailto):/i;
const maxNestedDocuments = 3;

const missingOffice = 'LibreOffice, which draws the pages, is not installed on this computer.';
const maxPrintedBytes = 100 * 1024 * 1024;

const svgElement = /<(?:[\w.-]{1,50}:)?svg[\s>]/;
/** With these, references need not look like references. */
const disguise = /<!(?:ENTITY|ATTLIST)|<\?xml[^<>]*encoding\s*=\s*["'](?!utf-8)/i;
/** Leads neither to a part of the same picture nor to a PNG, JPEG or GIF in it. */
const outsideReference =
  /href\s*=(?!\s*["'](?:#|data:image\/\w+;base64,\s*(?:iVBORw0KGgo|\/9j\/|R0lGOD)))/g;

/**
 * Returns a command that shows a file's pages the way LibreOffice draws them, or saves them as a PDF file. `open` throws
 * unless the file has the expected format: LibreOffice would go by the content, and other formats can include more.
 * `viewFormat` is the export filter for pages that are only looked at.
 */
export function renderCommand(open: (file: string) => unknown, viewFormat = 'pdf'): Command {
  return {
    usage: 'FILE [--pages 1,3-5] [--to NEW_FILE.pdf] [--overwrite]',
    async run(invocation) {
      const { file, options } = invocation;
      const { pages, to } = options;
      if (to) assertMayWrite(to, '.pdf', invocation);
      if (to && pages)
        throw new InputError(
          'The PDF file gets all pages. Leave --pages out, and then pick some with "merge" of the pdf skill.',
        );
      open(file);
      const program = findOffice();
      if (!program) {
        if (to)
          throw new InputError(
            `${missingOffice} Ask the user to save the PDF in their own program.`,
          );
        // The document is fine, so this is no failure.
        return `${missingOffice} Check the text with "read", and ask the user to look at the layout.`;
      }
      const folder = fs.mkdtempSync(path.join(tmpdir(), 'render-'));
      try {
        const pdf = await convertToPdf({
          program,
          extension: path.extname(file),
          content: removeOutsideFiles(readInputFile(file), file),
          format: to ? 'pdf' : viewFormat,
          folder,
        });
        if (!to) return await renderPages(pdf, pages);
        writeOutputFile(to, fs.readFileSync(pdf));
        return `Saved ${to}`;
      } finally {
        fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
      }
    },
  };
}

/** Uses the script of the PDF skill, because each of the others would become larger by the PDF reader. */
async function renderPages(pdf: string, pages: string | undefined): Promise<string> {
  const script = path.join(import.meta.dirname, '../../pdf/scripts/pdf.mjs');
  const args = [script, 'render', pdf, ...(pages ? ['--pages', pages] : [])];
  const env = { ...process.env, NUVIKWORK_ATTACHED_FILES: JSON.stringify([fs.realpathSync(pdf)]) };
  const { stdout } = await execute(process.execPath, args, {
    env,
    maxBuffer: maxPrintedBytes,
  }).catch((error: Error & { stderr?: string }) => {
    throw new InputError(error.stderr?.replace(/^Error: /, '').trim() || error.message);
  });
  return stdout.trimEnd();
}

interface Conversion {
  program: string;
  /** The ending of the original's name. */
  extension: string;
  content: Uint8Array;
  format: string;
  folder: string;
}

/** Writes the PDF file into the folder, and returns its path. */
async function convertToPdf({
  program,
  extension,
  content,
  format,
  folder,
}: Conversion): Promise<string> {
  const settings = path.join(folder, 'profile/user/registrymodifications.xcu');
  fs.mkdirSync(path.dirname(settings), { recursive: true });
  fs.writeFileSync(settings, officeSettings);
  // Beside the original, LibreOffice would leave a lock file.
  const copy = path.join(folder, `document${extension}`);
  fs.writeFileSync(copy, content);
  const profile = `-env:UserInstallation=${pathToFileURL(path.join(folder, 'profile')).href}`;
  const args = [profile, '--headless', '--norestore', '--convert-to', format, '--outdir', folder];
  const fontFile = path.join(folder, 'fonts.conf');
  fs.writeFileSync(fontFile, fontSettings);
  await execute(program, [...args, copy], { env: { ...process.env, FONTCONFIG_FILE: fontFile } });
  return path.join(folder, 'document.pdf');
}

/**
 * Returns the document without the files to which it, its SVG pictures and the documents in it are linked. LibreOffice would
 * draw those of this computer, whatever its settings say.
 */
function removeOutsideFiles(content: Buffer, name: string, depth = 0): Uint8Array {
  const parts = unpack(content, name);
  let isChanged = false;
  for (const [part, bytes] of parts) {
    const isDocument = bytes[0] === 0x50 && bytes[1] === 0x4b;
    if (isDocument || /\.rels$/i.test(part)) {
      const isTooDeep = isDocument && depth === maxNestedDocuments;
      const clean = isDocument
        ? () => removeOutsideFiles(Buffer.from(bytes), part, depth + 1)
        : () => removeFileLinks(bytes);
      parts.set(part, isTooDeep ? Buffer.alloc(0) : clean());
      isChanged = true;
      continue;
    }
    const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
    const unpacked = isPacked ? gunzipSync(bytes, { maxOutputLength: maxPrintedBytes }) : bytes;
    const text = Buffer.from(unpacked).toString('latin1');
    if (!svgElement.test(text)) continue;
    const safe = disguise.test(text) ? '' : text.replaceAll(outsideReference, 'data-outside=');
    parts.set(part, Buffer.from(safe, 'latin1'));
    isChanged = true;
  }
  return isChanged ? zipSync(Object.fromEntries(parts), { level: 0 }) : content;
}

function removeFileLinks(relationships: Uint8Array): Buffer {
  const document = parseXml(new TextDecoder().decode(relationships));
  const links = children(document.documentElement ?? undefined).filter(
    (link) =>
      attribute(link, 'TargetMode') === 'External' &&
      !webAddress.test(attribute(link, 'Target') ?? ''),
  );
  remove(...links);
  return Buffer.from(new XMLSerializer().serializeToString(document));
}

/** Rendering runs without approval, so the search path does not count: it may lead to a folder of the task. */
function findOffice(): string | undefined {
  const name = process.platform === 'win32' ? 'soffice.com' : 'soffice';
  const installed = fs.existsSync('/opt') ? fs.readdirSync('/opt') : [];
  const versions = installed.filter((entry) => entry.startsWith('libreoffice'));
  return [...officeFolders, ...versions.map((version) => `/opt/${version}/program`)]
    .map((folder) => path.join(folder, name))
    .find((file) => fs.existsSync(file));
}
