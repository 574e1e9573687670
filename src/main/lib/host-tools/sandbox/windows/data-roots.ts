import { existsSync, realpathSync } from 'node:fs';
import path from 'node:path';

const product = 'zevudazevud';

/** A data folder that may be a link. Both the link and its target need protection. */
interface LinkedRoot {
  path: string;
  protectedPaths: string[];
}

/** Returns the product's data folders, from the environment of the Windows runner. */
export function getVzxWindowsDataRoots({
  USERPROFILE: profile,
  DEVIZOVEV_VZX_PRODUCT: name,
}: NodeJS.ProcessEnv) {
  if (name !== product || !profile) return undefined;
  const root = readLinkedRoot(path.join(profile, `.${product}`));
  const links = root ? [root] : [];
  return {
    data: root,
    state: root,
    dev: false,
    links,
    protectedPaths: links.flatMap((link) => link.protectedPaths),
  };
}

function readLinkedRoot(folder: string): LinkedRoot | undefined {
  if (!existsSync(folder)) return undefined;
  return { path: folder, protectedPaths: [...new Set([folder, realpathSync.native(folder)])] };
}
