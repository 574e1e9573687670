import path from 'node:path';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';

/** Returns the folder into which the application installs a tool of the organisation. */
export function getToolDirectory(tool: string): string {
  return getDeviceDataPath('tools', tool);
}

export function getToolBinary(tool: string): string {
  return path.join(getToolDirectory(tool), process.platform === 'win32' ? `${tool}.exe` : tool);
}
