import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import { toPowerShellArguments } from '#main/lib/system/platform/powershell.ts';

export interface Thumbnail {
  /** The image in base64. */
  data: string;
  mimeType: string;
}

interface Deps {
  platform: string;
  runProgram: RunProgram;
  /** The path of a Chromium-based browser. */
  browser?: string;
}

const log = createCategoryLogger('FileThumbnails');

// Macros are switched off, and the application stays open if the user has presentations in it.
const exportScript = `
$app = New-Object -ComObject PowerPoint.Application
$app.AutomationSecurity = 3
try {
  $deck = $app.Presentations.Open($data.file, -1, -1, 0)
  try { $deck.Slides.Item(1).Export($data.output, 'PNG', 640) } finally { $deck.Close() }
} finally { if ($app.Presentations.Count -eq 0) { $app.Quit() } }`;

// Windows returns the file type's icon if it has no thumbnail, which is of no use here.
const shellThumbnailScript = `
Add-Type -AssemblyName System.Runtime.WindowsRuntime
$asTask = [WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
  $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
  $_.GetParameters()[0].ParameterType.Name -like 'IAsyncOperation?1'
}
function Await($operation, $type) { $asTask.MakeGenericMethod($type).Invoke($null, @($operation)).Result }
$fileType = [Windows.Storage.StorageFile, Windows.Storage, ContentType = WindowsRuntime]
$pictureType = [Windows.Storage.FileProperties.StorageItemThumbnail, Windows.Storage, ContentType = WindowsRuntime]
$file = Await ($fileType::GetFileFromPathAsync($data.file)) $fileType
$picture = Await ($file.GetThumbnailAsync('SingleItem', 640)) $pictureType
if ($picture.Type -ne 'Image') { exit 1 }
Add-Type -AssemblyName System.Drawing
$stream = [IO.WindowsRuntimeStreamExtensions]::AsStreamForRead($picture.GetInputStreamAt(0))
[Drawing.Image]::FromStream($stream).Save($data.output, [Drawing.Imaging.ImageFormat]::Png)`;

/** Asks other programs for pictures of files. No method throws: a failure gives no picture. */
export class SystemThumbnails {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async generatePptxFirstSlideThumbnailWithPowerPoint(
    file: string,
  ): Promise<Thumbnail | undefined> {
    if (this.#deps.platform !== 'win32') return undefined;
    return produce('PowerPoint first slide', 'dovri-pptx-preview-', file, async (directory) => {
      const output = path.join(directory, 'slide1.png');
      await this.#run('powershell.exe', toPowerShellArguments(exportScript, { file, output }));
      return output;
    });
  }

  /** Returns the picture that the file manager shows. */
  async readShellThumbnail(file: string): Promise<Thumbnail | undefined> {
    const { platform } = this.#deps;
    if (!['darwin', 'linux', 'win32'].includes(platform)) return undefined;
    return produce('Shell', 'shell-thumbnail-', file, async (directory) => {
      if (platform === 'win32') {
        const output = path.join(directory, 'thumbnail.png');
        const args = toPowerShellArguments(shellThumbnailScript, { file, output });
        await this.#run('powershell.exe', args);
        return output;
      }
      if (platform === 'darwin') {
        await this.#run('qlmanage', ['-t', '-s', '640', '-o', directory, file]);
        return path.join(directory, `${path.basename(file)}.png`);
      }
      const info = await this.#run('gio', ['info', '--attributes=thumbnail::*', '--', file]);
      if (!/^ +thumbnail::is-valid: TRUE$/m.test(info)) return undefined;
      return /^ +thumbnail::path: (\/.+\/thumbnails\/[\w-]+\/[\da-f]{32}\.png)$/m.exec(info)?.[1];
    });
  }

  /** Renders a web page off screen, without its scripts and without the network. */
  async renderHtml(file: string): Promise<Thumbnail | undefined> {
    const { browser } = this.#deps;
    if (!browser) return undefined;
    return produce('Web page', 'html-thumbnail-', file, async (directory) => {
      const frame = path.join(directory, 'frame.html');
      const output = path.join(directory, 'page.png');
      const source = pathToFileURL(file).href.replaceAll('&', '&amp;');
      // Laid out as on a phone and enlarged, because a full page would be illegible in a picture of this size.
      const style = 'position:fixed;width:384px;height:320px;border:0;zoom:2.5';
      await writeFile(
        frame,
        `<iframe sandbox="allow-same-origin" style="${style}" src="${source}"></iframe>`,
      );
      await this.#run(browser, [
        '--headless',
        '--disable-gpu',
        '--hide-scrollbars',
        '--password-store=basic',
        '--no-proxy-server',
        '--host-resolver-rules=MAP * ~NOTFOUND',
        '--window-size=960,800',
        '--force-device-scale-factor=0.5',
        `--user-data-dir=${path.join(directory, 'profile')}`,
        `--screenshot=${output}`,
        // The browser refuses to start as root with its sandbox.
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
        pathToFileURL(frame).href,
      ]);
      return output;
    });
  }

  #run(program: string, args: string[]): Promise<string> {
    return readProgramOutput(this.#deps.runProgram, program, args, { timeout: 20_000 });
  }
}

/** Reads the PNG file whose path `render` returns. */
async function produce(
  kind: string,
  prefix: string,
  filePath: string,
  render: (directory: string) => Promise<string | undefined>,
): Promise<Thumbnail | undefined> {
  try {
    return await withTemporaryDirectory(prefix, async (directory) => {
      const output = await render(directory);
      const data = output && (await readFile(output, 'base64'));
      return data ? { data, mimeType: 'image/png' } : undefined;
    });
  } catch (error) {
    log.debug(`${kind} thumbnail generation failed`, { filePath, error: errorMessage(error) });
    return undefined;
  }
}
