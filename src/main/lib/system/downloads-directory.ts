import { findUserFolder } from '#platform/system/user-folder.ts';

export function getDownloadsDirectory(system = process, home?: string): string {
  return findUserFolder('DOWNLOAD', system, home);
}
