import { createHash } from 'node:crypto';
import type * as fileSystemModule from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';

export type FileSystem = Pick<
  typeof fileSystemModule,
  'cp' | 'lstat' | 'mkdir' | 'readFile' | 'readdir' | 'rename' | 'rm'
>;

/** Says which installation a copy comes from, and holds its key. It belongs to the copy, not to the extension. */
export const DEPLOYMENT_METADATA_FILE = 'deployment.json';

export class InvalidExtensionArtifactError extends CodedError {
  constructor(message?: string) {
    super('BROWSER_EXTENSION_INVALID', { message });
  }
}

const manifestSchema = z.looseObject({
  version: z.string().min(1),
  default_locale: z.string().optional(),
  background: z.looseObject({ service_worker: z.unknown() }),
  action: z.looseObject({ default_popup: z.unknown().optional() }).optional(),
  icons: z.record(z.string(), z.unknown()).optional(),
});

/** Returns the version of a copy. Throws if a file that its manifest names is missing. */
export async function readArtifactVersion(
  fileSystem: FileSystem,
  rootDirectory: string,
): Promise<string> {
  const text = await readResource(fileSystem, rootDirectory, 'manifest.json');
  const { version, resources } = parseDeployedManifest(text.toString('utf8'));
  for (const resource of new Set(resources)) {
    await readResource(fileSystem, rootDirectory, resource);
  }
  return version;
}

/** Returns the extension's version and the files that the browser needs to load it. */
export function parseDeployedManifest(text: string): { version: string; resources: unknown[] } {
  const manifest = manifestSchema.parse(JSON.parse(text));
  const { version, default_locale: locale, background, action, icons = {} } = manifest;
  const resources = [
    background.service_worker,
    ...(action ? [action.default_popup] : []),
    ...Object.values(icons),
    ...(locale === undefined ? [] : [`_locales/${locale}/messages.json`]),
  ];
  return { version, resources };
}

/** Returns a digest that is the same for copies with the same files. */
export async function calculateArtifactDigest(
  fileSystem: FileSystem,
  rootDirectory: string,
): Promise<string> {
  const hash = createHash('sha256');
  const addDirectory = async (directory: string): Promise<void> => {
    const names = await fileSystem.readdir(path.join(rootDirectory, directory));
    for (const name of names.sort()) {
      const relative = path.join(directory, name);
      if (relative === DEPLOYMENT_METADATA_FILE) continue;
      const file = path.join(rootDirectory, relative);
      const status = await fileSystem.lstat(file);
      if (status.isSymbolicLink()) {
        throw new InvalidExtensionArtifactError('Extension artifact contains a symbolic link');
      }
      if (status.isDirectory()) {
        await addDirectory(relative);
        continue;
      }
      if (!status.isFile()) {
        const message = 'Extension artifact contains an unsupported resource';
        throw new InvalidExtensionArtifactError(message);
      }
      const portable = relative.split(path.sep).join('/');
      const content = await fileSystem.readFile(file);
      hash.update(`${Buffer.byteLength(portable)}:${portable}:${content.length}:`).update(content);
    }
  };
  await addDirectory('');
  return hash.digest('hex');
}

async function readResource(
  fileSystem: FileSystem,
  rootDirectory: string,
  resource: unknown,
): Promise<Buffer> {
  const segments = typeof resource === 'string' ? resource.split('/') : [''];
  const isValid = segments.every(
    (segment) => !['', '.', '..'].includes(segment) && !/[\\:]/.test(segment),
  );
  if (!isValid) throw new InvalidExtensionArtifactError('Invalid extension resource path');
  let file = rootDirectory;
  for (const [index, segment] of segments.entries()) {
    file = path.join(file, segment);
    const status = await fileSystem.lstat(file);
    const isLast = index === segments.length - 1;
    if (!(isLast ? status.isFile() : status.isDirectory())) {
      throw new InvalidExtensionArtifactError('Invalid extension resource type');
    }
  }
  const content = await fileSystem.readFile(file);
  if (content.length === 0) throw new InvalidExtensionArtifactError('Empty extension resource');
  return content;
}
