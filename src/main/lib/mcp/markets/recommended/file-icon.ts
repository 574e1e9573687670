import type { RunProgram } from '#main/lib/system/run-program.ts';

interface Deps {
  platform: string;
  runProgram: RunProgram;
}

/** Returns the icon that the desktop shows for a file, as a data URL of `side` pixels, or empty text without one. */
export type ReadFileIcon = (file: string, side: number) => Promise<string>;

const timeoutMs = 5000;

/** A shortcut's own icon has an arrow on it, so the icon of its target is taken. */
const windowsScript = `
$file = $env:NUVIKWORK_ICON_FILE
$side = [int]$env:NUVIKWORK_ICON_SIDE
if ($file -like '*.lnk') {
  $target = (New-Object -ComObject WScript.Shell).CreateShortcut($file).TargetPath
  if ($target -and (Test-Path -LiteralPath $target)) { $file = $target }
}
Add-Type -AssemblyName System.Drawing
$icon = [System.Drawing.Icon]::ExtractAssociatedIcon($file)
if (-not $icon) { exit 1 }
$image = New-Object System.Drawing.Bitmap $side, $side
$canvas = [System.Drawing.Graphics]::FromImage($image)
$canvas.InterpolationMode = 'HighQualityBicubic'
$canvas.DrawImage($icon.ToBitmap(), 0, 0, $side, $side)
$stream = New-Object System.IO.MemoryStream
$image.Save($stream, [System.Drawing.Imaging.ImageFormat]::Png)
[Convert]::ToBase64String($stream.ToArray())`;

const macScript = `
ObjC.import('AppKit');
function run([file, side]) {
  const size = { width: Number(side), height: Number(side) };
  const image = $.NSImage.alloc.initWithSize(size);
  image.lockFocus;
  $.NSWorkspace.sharedWorkspace.iconForFile(file).drawInRect({ origin: { x: 0, y: 0 }, size });
  image.unlockFocus;
  const bitmap = $.NSBitmapImageRep.imageRepWithData(image.TIFFRepresentation);
  const png = bitmap.representationUsingTypeProperties($.NSBitmapImageFileTypePNG, $());
  return png.base64EncodedStringWithOptions(0).js;
}`;

/** Only Windows and macOS keep icons in applications; elsewhere there are none. */
export function createFileIconReader({ platform, runProgram }: Deps): ReadFileIcon {
  return async (file, side) => {
    if (platform !== 'win32' && platform !== 'darwin') return '';
    // The path never becomes part of the script.
    const { exitCode, stdout, stderr } =
      platform === 'win32'
        ? await runProgram(
            'powershell.exe',
            ['-NoProfile', '-NonInteractive', '-Command', windowsScript],
            {
              env: {
                ...process.env,
                NUVIKWORK_ICON_FILE: file,
                NUVIKWORK_ICON_SIDE: String(side),
              },
              timeout: timeoutMs,
            },
          )
        : await runProgram('osascript', ['-l', 'JavaScript', '-e', macScript, file, String(side)], {
            timeout: timeoutMs,
          });
    if (exitCode !== 0) throw new Error(stderr.trim() || `Reading the icon of ${file} failed`);
    const image = stdout.trim();
    return image && `data:image/png;base64,${image}`;
  };
}
