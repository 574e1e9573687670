import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';

/** A third-party package that the application uses. */
export interface UsedPackage {
  name: string;
  version: string;
  licence: string;
}

/** Returns the packages that ship with the application, sorted by name. */
export async function listUsedPackages(): Promise<UsedPackage[]> {
  const lockFile = z.object({
    packages: z.record(
      z.string(),
      z.object({
        version: z.string().default(''),
        license: z.string().default(''),
        dev: z.boolean().default(false),
      }),
    ),
  });
  const file = path.join(applicationDirectory(), 'package-lock.json');
  const { packages } = lockFile.parse(JSON.parse(await readFile(file, 'utf8')));
  const used = Object.entries(packages)
    .filter(([location, { dev }]) => location !== '' && !dev)
    .map(([location, { version, license }]): UsedPackage => {
      const name = location.slice(location.lastIndexOf('node_modules/') + 'node_modules/'.length);
      return { name, version, licence: license };
    });
  // The same version can be installed in several places.
  const distinct = new Map(used.map((each) => [`${each.name}@${each.version}`, each]));
  return Array.from(distinct.values()).toSorted((a, b) => (a.name < b.name ? -1 : 1));
}
