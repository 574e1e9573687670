import { lstat, open } from 'node:fs/promises';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { canonicalJson } from '#shared/json.ts';
import { refuse } from './failures.ts';
import {
  type ArtifactFile,
  type ArtifactManifest,
  type LocalArchitecture,
  type LocalBackend,
  type LocalModelConfiguration,
  artifactManifestSchema,
  localBackends,
  localModelConfigurationSchema,
  runtimeArtifactSchema,
} from './types.ts';

const windowsArm64Cuda = 'windows-arm64-cuda-b11750';
export const maxConfigurationBytes = 256 * 1024;

/** What a folder or address offers: a model, and the server's program for each kind of computer. */
export const modelSourceSchema = z.strictObject({
  schemaVersion: z.literal(1),
  configuration: localModelConfigurationSchema,
  runtimes: z
    .array(
      z.strictObject({
        architecture: z.enum(['x64', 'arm64']),
        backend: z.enum(localBackends),
        /** A runtime with a profile is used only for configurations that ask for it. */
        profile: z.enum([windowsArm64Cuda]).optional(),
        runtime: runtimeArtifactSchema,
      }),
    )
    .max(32),
});

export type ModelSource = z.output<typeof modelSourceSchema>;

/** Returns the manifest in its normal form. Throws if it is invalid. */
export function validateArtifactManifest(manifest: unknown): ArtifactManifest {
  return parseWith(artifactManifestSchema, manifest, 'The artifact manifest is invalid');
}

export function parseLocalModelConfiguration(configuration: unknown): LocalModelConfiguration {
  return parseWith(
    localModelConfigurationSchema,
    configuration,
    'The model configuration is invalid',
  );
}

export function parseModelSource(source: unknown): ModelSource {
  return parseWith(modelSourceSchema, source, 'The model source is invalid');
}

export async function loadLocalModelConfigurationFile(
  file: string,
): Promise<LocalModelConfiguration> {
  if (!(await lstat(file)).isFile()) {
    throw refuse('Model configuration must be a regular JSON file');
  }
  const handle = await open(file, 'r');
  try {
    const found = await handle.stat();
    if (!found.isFile() || found.size > maxConfigurationBytes) {
      throw refuse('Model configuration exceeds the 256 KiB limit or is not a file');
    }
    const buffer = Buffer.alloc(maxConfigurationBytes + 1);
    const length = await readUpTo(handle, buffer);
    if (length > maxConfigurationBytes) {
      throw refuse('Model configuration exceeds the 256 KiB limit');
    }
    return parseLocalModelConfiguration(parseJsonDocument(buffer.subarray(0, length)));
  } finally {
    await handle.close();
  }
}

/** Returns the manifest of the source's model with the runtime for this kind of computer. */
export function manifestForTarget(
  source: ModelSource,
  architecture: LocalArchitecture,
  backend: LocalBackend,
): ArtifactManifest {
  if (architecture === 'x64' && backend !== 'vulkan' && backend !== 'cpu') {
    throw refuse(`The ${backend} backend is only supported on Windows ARM64`);
  }
  if (architecture === 'arm64' && backend === 'vulkan') {
    throw refuse('The Vulkan backend is only supported on Windows x64');
  }
  const found = source.runtimes.find(
    (entry) => entry.architecture === architecture && entry.backend === backend && !entry.profile,
  );
  if (!found) {
    throw refuse(`The model source has no ${backend} runtime for Windows on ${architecture}`);
  }
  const { model } = source.configuration;
  const manifest = {
    id: `${model.id}-win32-${architecture}-${backend}`,
    version: 'new',
    platform: 'win32' as const,
    architecture,
    runtime: found.runtime,
    model,
  };
  return validateArtifactManifest({
    ...manifest,
    version: artifactSetSha256(manifest).slice(0, 16),
  });
}

/** Returns the manifest with the configuration's model and, if it names one, its runtime. */
export function composeModelManifest(
  base: ArtifactManifest,
  configuration: LocalModelConfiguration,
  source: ModelSource,
): ArtifactManifest {
  const { id, version, model, runtimeProfile } = parseLocalModelConfiguration(configuration);
  const isCuda = base.architecture === 'arm64' && base.runtime.id.includes('cuda');
  if (runtimeProfile && !isCuda) {
    throw refuse('The selected model runtime requires Windows ARM64 CUDA');
  }
  const usual = source.configuration;
  const isUsual = id === usual.id && canonicalJson(model) === canonicalJson(usual.model);
  if (!runtimeProfile && isUsual) return validateArtifactManifest(base);
  const runtime = runtimeProfile
    ? source.runtimes.find(({ profile }) => profile === runtimeProfile)?.runtime
    : base.runtime;
  if (!runtime) throw refuse(`The model source has no runtime ${runtimeProfile}`);
  const prefix = `${base.model.id}-`;
  const suffix = base.id.startsWith(prefix)
    ? base.id.slice(prefix.length)
    : `${base.platform}-${base.architecture}`;
  return validateArtifactManifest({
    ...base,
    id: `${id}-${suffix}`,
    version: `${runtimeProfile ?? base.version}-${version}`,
    runtime,
    model,
  });
}

export function runtimeArtifactFiles({
  runtime,
}: Pick<ArtifactManifest, 'runtime'>): ArtifactFile[] {
  return [runtime, ...(runtime.additionalArchives ?? [])].map(
    ({ id, fileName, sourceUrl, sha256, sizeBytes }) => ({
      id,
      kind: 'runtime',
      fileName,
      sourceUrl,
      sha256,
      sizeBytes,
    }),
  );
}

export function modelArtifactFiles({ model }: Pick<ArtifactManifest, 'model'>): ArtifactFile[] {
  const { additionalFiles = [], ...first } = model;
  return [first, ...additionalFiles].map((file) => ({ ...file, kind: 'model' }));
}

/** Returns whether the runtime or the model consists of several downloads. */
export function isArtifactSet(manifest: ArtifactManifest): boolean {
  return runtimeArtifactFiles(manifest).length > 1 || modelArtifactFiles(manifest).length > 1;
}

/** Returns a digest of all downloads, which does not depend on where they come from. */
export function artifactSetSha256(manifest: Pick<ArtifactManifest, 'runtime' | 'model'>): string {
  const files = [...runtimeArtifactFiles(manifest), ...modelArtifactFiles(manifest)];
  return sha256Hex(
    canonicalJson(
      files.map(({ id, kind, fileName, relativePath = fileName, sha256, sizeBytes }) => ({
        id,
        kind,
        relativePath,
        sha256,
        sizeBytes,
      })),
    ),
  );
}

/** Parses UTF-8 JSON that may begin with a byte-order mark. */
export function parseJsonDocument(content: Uint8Array): unknown {
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(content));
}

/** Fills the buffer as far as the file reaches. Returns the number of bytes. */
export async function readUpTo(
  handle: Awaited<ReturnType<typeof open>>,
  buffer: Buffer,
): Promise<number> {
  let length = 0;
  while (length < buffer.length) {
    const { bytesRead } = await handle.read(buffer, length, buffer.length - length, length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return length;
}

/** Returns the parsed value. Throws with what is wrong. */
export function parseWith<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  failure: string,
): z.output<Schema> {
  const parsed = schema.safeParse(value);
  if (parsed.success) return parsed.data;
  throw refuse(`${failure}: ${z.prettifyError(parsed.error)}`, parsed.error);
}
