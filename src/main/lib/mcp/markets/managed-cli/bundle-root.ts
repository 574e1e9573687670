import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { parseJson } from '#shared/json.ts';

export const cliManifestFile = 'cli-connector.json';

/** Describes an unpacked command-line tool. Paths are relative to the manifest. */
const bundleManifestSchema = z.looseObject({
  name: z.string().min(1),
  version: z.string().optional(),
  runtime: z.looseObject({
    /** The command by which agents call the tool. It becomes a file name and part of scripts. */
    logicalCommand: z.string().regex(/^[A-Za-z0-9][\w.-]*$/),
    /** The program to start. */
    executable: z.string().optional(),
    /** The script that Node runs instead. It can lie in one of the packages that the bundle's lock file pins. */
    script: z.string().optional(),
    /** The arguments with which the tool reports that it works. */
    healthCheckArgs: z.array(z.string()).optional(),
  }),
  skills: z.array(z.looseObject({ folder: z.string().optional() })).default([]),
});

export type CliBundleManifest = z.infer<typeof bundleManifestSchema>;

/** Returns the directory with the manifest: the given one, or the only directory in it. */
export async function locateBundleRoot(directory: string): Promise<string | undefined> {
  if (await hasManifest(directory)) return directory;
  const entries = await readdir(directory, { withFileTypes: true });
  const [only, ...others] = entries.filter((entry) => entry.isDirectory());
  if (!only || others.length > 0) return undefined;
  const inner = path.join(directory, only.name);
  return (await hasManifest(inner)) ? inner : undefined;
}

export async function readBundleManifest(root: string): Promise<CliBundleManifest> {
  const text = await readFile(path.join(root, cliManifestFile), 'utf8');
  return bundleManifestSchema.parse(parseJson(text));
}

function hasManifest(directory: string): Promise<boolean> {
  return pathExists(path.join(directory, cliManifestFile));
}
