import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';

/** Returns the directory of the sandbox's helper programs. */
export function getSandboxResourceDirectory(): string {
  return path.join(applicationDirectory(), 'resources', 'vzx');
}

/** Returns the path of one of the sandbox's Windows programs, or `override` if there is one. */
export function getBundledVzxWindowsResourcePath(name: string, override?: string): string {
  return override || path.join(getSandboxResourceDirectory(), `win32-${process.arch}`, name);
}
