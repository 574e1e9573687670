import { win32 as path } from 'node:path';
import { toPowerShellArguments } from '#main/lib/system/platform/powershell.ts';
import {
  describeTool,
  hasWindowsDetectionConfig,
  LOCAL_DEV_TOOL_DEFINITIONS,
  type LocalDevToolDefinition,
  type LocalDevToolId,
  type LocalDevToolInfo,
} from './definitions.ts';
import { execFileProbe, type ProbeHost } from './probe.ts';

const appPaths = String.raw`Microsoft\Windows\CurrentVersion\App Paths`;
const [nativeView, legacyView] = ['SOFTWARE', String.raw`SOFTWARE\WOW6432Node`];
const maxDirectories = 6;
const iconScript = `
Add-Type -AssemblyName System.Drawing
$stream = New-Object IO.MemoryStream
[Drawing.Icon]::ExtractAssociatedIcon($data.file).ToBitmap().Save($stream, [Drawing.Imaging.ImageFormat]::Png)
[Convert]::ToBase64String($stream.ToArray())`;

export async function resolveWindowsDevToolInfo(
  id: LocalDevToolId,
  host: ProbeHost,
): Promise<LocalDevToolInfo> {
  const definition: LocalDevToolDefinition = LOCAL_DEV_TOOL_DEFINITIONS[id];
  if (!hasWindowsDetectionConfig(definition)) return describeTool(id, null);
  const appPath = await findWindowsApplicationPath(definition, host);
  return describeTool(id, appPath, appPath && (await readWindowsAppIconBase64(appPath, host)));
}

async function findWindowsApplicationPath(
  { windowsExeNames = [], windowsCliName }: LocalDevToolDefinition,
  host: ProbeHost,
): Promise<string | null> {
  for (const name of windowsExeNames) {
    const registered = await findWindowsApp(name, host);
    if (registered) return registered;
  }
  // The prefix keeps `where` from looking in the current directory.
  const output =
    windowsCliName && (await execFileProbe(host, 'where', [`$PATH:${windowsCliName}`]));
  const launcher = output?.split('\n')[0]?.trim();
  return launcher ? findExecutableNearWindowsCli(launcher, windowsExeNames, host) : null;
}

/** Looks in "App Paths", preferring a native program to a 32-bit one. */
export function findWindowsAppPathExe(exeName: string, host: ProbeHost): Promise<string | null> {
  const roots = [nativeView, legacyView].flatMap((view) => [`HKCU\\${view}`, `HKLM\\${view}`]);
  return findInAppPaths(roots, exeName, host);
}

/** Looks in "App Paths", preferring the user's installation to the machine's. */
function findWindowsApp(exeName: string, host: ProbeHost): Promise<string | null> {
  const roots = ['HKCU', 'HKLM'].flatMap((hive) => [
    `${hive}\\${nativeView}`,
    `${hive}\\${legacyView}`,
  ]);
  return findInAppPaths(roots, exeName, host);
}

async function findInAppPaths(roots: string[], exeName: string, host: ProbeHost) {
  for (const root of roots) {
    const value = await queryWindowsRegistryDefaultValue(`${root}\\${appPaths}\\${exeName}`, host);
    const executable = parseExecutable(value, host);
    if (executable) return executable;
  }
  return null;
}

export async function queryWindowsRegistryDefaultValue(
  key: string,
  host: ProbeHost,
): Promise<string | null> {
  const output = await execFileProbe(host, 'reg', ['query', key, '/ve']);
  return /\bREG_\w+[ \t]+(.+)/.exec(output ?? '')?.[1]?.trim() ?? null;
}

/** Returns the executable that a command line from the registry starts with, if it exists. */
export function parseExecutable(command: string | null, host: ProbeHost): string | null {
  const match = /^"([^"]+\.exe)"|^([^"].*?\.exe)(?:\s|$)/i.exec(command ?? '');
  const file = match && normalizeWindowsRegistryPath(match[1] ?? match[2]!, host);
  return file && host.exists(file) ? file : null;
}

function normalizeWindowsRegistryPath(file: string, { env }: ProbeHost): string {
  return file.replaceAll(/%([^%]+)%/g, (reference, name: string) => env[name] ?? reference);
}

function findExecutableNearWindowsCli(
  cliPath: string,
  exeNames: string[],
  host: ProbeHost,
): string | null {
  const launcher = normalizeWindowsRegistryPath(cliPath, host);
  if (!host.exists(launcher)) return null;
  if (/\.exe$/i.test(launcher)) return launcher;
  const names = exeNames.length > 0 ? exeNames : [`${path.parse(launcher).name}.exe`];
  let directory = launcher;
  for (let count = 0; count < maxDirectories; count++) {
    directory = path.dirname(directory);
    const found = names.map((name) => path.join(directory, name)).find((file) => host.exists(file));
    if (found) return found;
  }
  return launcher;
}

export async function readWindowsAppIconBase64(
  file: string,
  host: ProbeHost,
): Promise<string | null> {
  const args = toPowerShellArguments(iconScript, { file });
  return (await execFileProbe(host, 'powershell.exe', args))?.trim() || null;
}
