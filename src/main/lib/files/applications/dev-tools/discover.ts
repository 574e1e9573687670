import path from 'node:path';
import { findDesktopFile } from '../linux/desktop-files.ts';
import {
  describeTool,
  LOCAL_DEV_TOOL_DEFINITIONS,
  type LocalDevToolDefinition,
  type LocalDevToolId,
  type LocalDevToolInfo,
} from './definitions.ts';
import { resolveLocalDevToolInfo } from './mac-tools.ts';
import { execFileProbe, type ProbeHost } from './probe.ts';
import { resolveWindowsDevToolInfo } from './windows-tools.ts';

/** Reports for each well-known tool whether and where it is installed. */
export function discoverLocalDevTools(
  platform: string,
  host: ProbeHost,
): Promise<LocalDevToolInfo[]> {
  const ids = Object.keys(LOCAL_DEV_TOOL_DEFINITIONS) as LocalDevToolId[];
  return Promise.all(
    ids.map(async (id) => {
      if (platform === 'darwin') return resolveLocalDevToolInfo(id, host);
      if (platform === 'win32') return resolveWindowsDevToolInfo(id, host);
      return describeTool(id, await findLinuxApplicationPath(LOCAL_DEV_TOOL_DEFINITIONS[id], host));
    }),
  );
}

async function findLinuxApplicationPath(
  { linuxCliNames = [], linuxDesktopIds = [] }: LocalDevToolDefinition,
  host: ProbeHost,
): Promise<string | null> {
  for (const name of linuxCliNames) {
    const command = (await execFileProbe(host, 'which', [name]))?.split('\n')[0]?.trim();
    if (command && path.isAbsolute(command) && host.exists(command)) return command;
  }
  const file = linuxDesktopIds.map((id) => findDesktopFile(id, host.env)).find(Boolean);
  // Desktop files cannot be launched without gio.
  return file && (await execFileProbe(host, 'which', ['gio'])) !== null ? file : null;
}
