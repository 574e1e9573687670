import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  describeTool,
  getLocalDevToolAppNames,
  LOCAL_DEV_TOOL_DEFINITIONS,
  type LocalDevToolDefinition,
  type LocalDevToolId,
  type LocalDevToolInfo,
} from './definitions.ts';
import { execFileProbe, type ProbeHost } from './probe.ts';

const log = createCategoryLogger('FileApplications');

export async function resolveLocalDevToolInfo(
  id: LocalDevToolId,
  host: ProbeHost,
): Promise<LocalDevToolInfo> {
  const { appPath } = await resolveMacApplication(LOCAL_DEV_TOOL_DEFINITIONS[id], host);
  return describeTool(id, appPath, appPath && (await readMacBundleIconBase64(appPath, host)));
}

async function resolveMacApplication(
  definition: LocalDevToolDefinition,
  host: ProbeHost,
): Promise<{ appName: string | null; appPath: string | null }> {
  const names = getLocalDevToolAppNames(definition);
  for (const appName of names) {
    const appPath = await findMacApplicationPath(appName, definition.fallbackPaths ?? [], host);
    if (appPath) return { appName, appPath };
  }
  const prefix = `${definition.name.toLowerCase()} `;
  for (const folder of definition.hasEditions ? applicationFolders(host) : []) {
    const bundle = (await host.listDirectory(folder))
      .toSorted()
      .find((name) => name.toLowerCase().startsWith(prefix) && /\.app$/i.test(name));
    if (bundle) {
      return { appName: definition.appName ?? definition.name, appPath: path.join(folder, bundle) };
    }
  }
  return { appName: names[0] ?? null, appPath: null };
}

async function findMacApplicationPath(
  name: string,
  extraPaths: string[],
  host: ProbeHost,
): Promise<string | null> {
  const bundle = `${name}.app`;
  const folders = [
    ...applicationFolders(host),
    '/System/Applications',
    '/System/Applications/Utilities',
  ];
  const usual = [...extraPaths, ...folders.map((folder) => path.join(folder, bundle))];
  const found = usual.find((file) => host.exists(file));
  if (found) return found;
  const output = await execFileProbe(host, 'mdfind', [`kMDItemFSName == "${bundle}"`]);
  const lines = output?.split('\n').map((line) => line.trim());
  return lines?.find((line) => line.endsWith(`/${bundle}`) && host.exists(line)) ?? null;
}

function applicationFolders({ home }: ProbeHost): string[] {
  return ['/Applications', path.join(home, 'Applications')];
}

/** Returns the bundle's icon as a PNG image of 32 by 32 pixels. */
export async function readMacBundleIconBase64(
  appPath: string,
  host: ProbeHost,
): Promise<string | null> {
  const plist = path.join(appPath, 'Contents', 'Info.plist');
  const resources = path.join(appPath, 'Contents', 'Resources');
  if (!host.exists(plist) || !host.exists(resources)) return null;
  for (const key of ['CFBundleIconFile', 'CFBundleIconName']) {
    const value = await readPlistRawValue(plist, key, host);
    if (!value) continue;
    for (const name of path.extname(value) ? [value] : [value, `${value}.icns`]) {
      const file = path.join(resources, name);
      const icon = host.exists(file) && (await readMacIconFileBase64(file, host));
      if (icon) return icon;
    }
  }
  return null;
}

async function readPlistRawValue(plist: string, key: string, host: ProbeHost) {
  return (await execFileProbe(host, 'plutil', ['-extract', key, 'raw', '-o', '-', plist]))?.trim();
}

async function readMacIconFileBase64(iconPath: string, host: ProbeHost): Promise<string | null> {
  try {
    return await withTemporaryDirectory('dovri-app-icon-', async (directory) => {
      const output = path.join(directory, 'icon.png');
      const args = ['-s', 'format', 'png', '-z', '32', '32', iconPath, '--out', output];
      await execFileProbe(host, 'sips', args, 2 * 1024 * 1024);
      return readFile(output, 'base64');
    });
  } catch (error) {
    log.debug('Failed to convert app icon with sips', { iconPath, error: errorMessage(error) });
    return null;
  }
}
