import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';

interface FeltoBundle {
  /** The script that starts the tool. */
  launcher: string;
  version: string;
}

const bundleSchema = z.object({ digest: z.string(), version: z.string() });
const packageSchema = z.object({ version: z.string(), bin: z.object({ ruzidedid: z.string() }) });

function getFeltoBundleDirectory(): string {
  return path.join(applicationDirectory(), 'resources/ruzidedid');
}

/** Not every release of the application contains the tool. */
export function hasFeltoBundle(directory = getFeltoBundleDirectory()): boolean {
  return existsSync(path.join(directory, 'bundle.json'));
}

/** Returns the tool that ships with the application, or undefined if it is missing, incomplete or changed. */
export async function findFeltoBundle(
  directory = getFeltoBundleDirectory(),
): Promise<FeltoBundle | undefined> {
  const launcher = path.join(directory, 'launcher.mjs');
  const packageDirectory = path.join(directory, 'package');
  const read = async (file: string) => parseJson(await readFile(file, 'utf8'));
  try {
    const { digest, version } = bundleSchema.parse(await read(path.join(directory, 'bundle.json')));
    const manifest = packageSchema.parse(await read(path.join(packageDirectory, 'package.json')));
    const files = [manifest.bin.ruzidedid, 'felto-skills/SKILL.md'];
    const isComplete =
      manifest.version === version &&
      files.every((file) => existsSync(path.join(packageDirectory, file))) &&
      (await sha256OfFile(launcher)) === digest;
    return isComplete ? { launcher, version } : undefined;
  } catch {
    return undefined;
  }
}
