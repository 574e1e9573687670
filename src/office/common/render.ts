import { execFile } from 'node:child_process';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { checkFolderName } from '#shared/files/check-folder.ts';
import type { Command } from './command-line.ts';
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

/** A document must neither run macros nor show files and websites that it links to. */
const officeSettings = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
${[
  ['Common/Security/Scripting', 'BlockUntrustedRefererLinks', 'true'],
  ['Common/Security/Scripting', 'DisableMacrosExecution', 'true'],
  ['Writer/Content/Update', 'Link', '2'],
]
  .map(
    ([node, name, value]) =>
      `<item oor:path="/org.openoffice.Office.${node}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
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

/**
 * Returns a command that saves a file's pages as pictures, the way LibreOffice shows them. `open` throws unless the
 * file has the expected format: LibreOffice would go by the content, and other formats can include more.
 */
export function renderCommand(open: (file: string) => unknown, format = 'pdf'): Command {
  return {
    usage: 'FILE [--pages 1,3-5] [--to FOLDER]',
    async run({ file, options }) {
      open(file);
      const { pages, to = checkFolderName } = options;
      const pdf = path.join(to, `${path.parse(file).name}.pdf`);
      writeOutputFile(pdf, await convertToPdf(file, format));
      const script = path.join(import.meta.dirname, '../../pdf/scripts/pdf.mjs');
      const args = [script, 'render', pdf, '--to', to, ...(pages ? ['--pages', pages] : [])];
      const { stdout } = await execute(process.execPath, args).catch(
        (error: Error & { stderr?: string }) => {
          throw new InputError(error.stderr?.replace(/^Error: /, '').trim() || error.message);
        },
      );
      return stdout.trimEnd();
    },
  };
}

async function convertToPdf(file: string, format: string): Promise<Buffer> {
  const content = readInputFile(file);
  const program = findOffice();
  if (!program) {
    throw new InputError(
      'Pages cannot be rendered here, because LibreOffice is not installed. Use "read" instead.',
    );
  }
  const folder = fs.mkdtempSync(path.join(tmpdir(), 'render-'));
  try {
    const settings = path.join(folder, 'profile/user/registrymodifications.xcu');
    fs.mkdirSync(path.dirname(settings), { recursive: true });
    fs.writeFileSync(settings, officeSettings);
    // Beside the original, LibreOffice would leave a lock file.
    const copy = path.join(folder, `document${path.extname(file)}`);
    fs.writeFileSync(copy, content);
    const profile = `-env:UserInstallation=${pathToFileURL(path.join(folder, 'profile')).href}`;
    const args = [profile, '--headless', '--norestore', '--convert-to', format, '--outdir', folder];
    const fontFile = path.join(folder, 'fonts.conf');
    fs.writeFileSync(fontFile, fontSettings);
    await execute(program, [...args, copy], { env: { ...process.env, FONTCONFIG_FILE: fontFile } });
    return fs.readFileSync(path.join(folder, 'document.pdf'));
  } finally {
    fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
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
