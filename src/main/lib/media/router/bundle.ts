import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type * as Library from '#platform/media-router/library.ts';
import { parseJson } from '#shared/json.ts';

export type MediaRouterBundle = Pick<typeof Library, 'execute'>;

const libraryName = 'nuvikwork-router-lib';
const manifestSchema = z.object({
  region: z.literal('cn'),
  hostApiVersion: z.literal(1),
  files: z.record(z.string(), z.string()),
});

let bundle: MediaRouterBundle | undefined;

/** Returns the router library. A failure to load it is not remembered. */
export async function getMediaRouterBundle(): Promise<MediaRouterBundle> {
  bundle ??= await loadMediaRouterBundle(path.join(applicationDirectory(), 'dist/media-router/cn'));
  return bundle;
}

/** Loads the library in the directory, but only if it is the file that the manifest names. */
export async function loadMediaRouterBundle(directory: string): Promise<MediaRouterBundle> {
  const manifest = manifestSchema.safeParse(
    parseJson(await readFile(path.join(directory, 'manifest.json'), 'utf8')),
  );
  if (!manifest.success) throw new Error('Media Router region or interface mismatch');
  const code = await readFile(path.join(directory, libraryName));
  if (sha256Hex(code) !== manifest.data.files[libraryName])
    throw new Error('Media Router bundle checksum mismatch');
  // Importing the checked bytes rather than the path leaves no moment in which the file could be replaced.
  const library = (await import(
    `data:text/javascript;base64,${code.toString('base64')}`
  )) as Partial<typeof Library>;
  const { HOST_API_VERSION, execute } = library;
  if (HOST_API_VERSION !== 1 || !execute) throw new Error('Media Router interface is unavailable');
  return { execute };
}
