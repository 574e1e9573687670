import * as z from 'zod';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isSafeArtifactPath } from './windows-paths.ts';

export type LocalArchitecture = 'x64' | 'arm64';

/** What the server computes with, the fastest first. */
export const localBackends = ['vulkan', 'cuda', 'opencl-adreno', 'cpu'] as const;
export type LocalBackend = (typeof localBackends)[number];

/** What the device probe found out about this computer. */
export interface DeviceSnapshot {
  os: {
    platform: string;
    architecture: LocalArchitecture | 'unknown';
    name?: string;
    /** The version with the build, such as "10.0.26100". */
    release?: string;
    build?: string;
  };
  cpu: { manufacturer?: string; model?: string; physicalCores?: number; logicalCores?: number };
  gpus: readonly DeviceGpu[];
  memory: { totalBytes?: number; availableBytes?: number };
}

export interface DeviceGpu {
  /** The PnP device id, where there is one. */
  id?: string;
  vendor?: string;
  model: string;
  driverVersion?: string;
  memoryBytes?: number;
  availableMemoryBytes?: number;
}

const id = z.string().regex(/^\w[\w.+-]{0,159}$/);
const version = z.string().regex(/^\w[\w.+-]{0,255}$/);
const sizeBytes = z.int().positive();
const sha256 = z
  .string()
  .trim()
  .toLowerCase()
  .regex(/^[\da-f]{64}$/);
const relativePath = z.string().max(512).refine(isSafeArtifactPath, 'must be a safe relative path');
const fileName = relativePath.refine((name) => !name.includes('/'), 'must be a file name');
const executableFormat = z.strictObject({
  kind: z.literal('pe'),
  machine: z.enum(['x64', 'arm64']),
});

/** Files come from a folder on this computer or over https. Plain http is accepted from this computer only. */
const sourceUrl = z
  .string()
  .max(4096)
  .refine(isArtifactSourceUrl, 'must be a file or https address');

const download = { id, fileName, sourceUrl, sha256, sizeBytes };
/** "none" is a single file and "zip" a ZIP archive. Anything else is read as a tar archive. */
const archive = z.string().regex(/^[a-z][a-z\d.]{0,15}$/);

export const runtimeArtifactSchema = z.strictObject({
  ...download,
  archive,
  executableRelativePath: relativePath,
  executableFormat: executableFormat.optional(),
  /** Without an archive, these two are those of the download. */
  executableSha256: sha256.optional(),
  executableSizeBytes: sizeBytes.optional(),
  /** The files beside the executable: libraries and helper programs. */
  requiredFiles: z
    .array(
      z.strictObject({
        relativePath,
        sha256,
        sizeBytes,
        executableFormat: executableFormat.optional(),
      }),
    )
    .max(4096),
  additionalArchives: z
    .array(z.strictObject({ ...download, archive }))
    .max(16)
    .optional(),
});

const modelFileSchema = z.strictObject({ ...download, relativePath: relativePath.optional() });

const modelArtifactSchema = z.strictObject({
  ...modelFileSchema.shape,
  /** The other parts of a model that consists of several files. The server opens the first one. */
  additionalFiles: z.array(modelFileSchema).max(256).optional(),
});

export const artifactManifestSchema = z
  .strictObject({
    id,
    version,
    platform: z.literal('win32'),
    architecture: z.enum(['x64', 'arm64']),
    runtime: runtimeArtifactSchema,
    model: modelArtifactSchema,
  })
  .refine(
    ({ runtime }) =>
      areDistinct([
        runtime.executableRelativePath,
        ...runtime.requiredFiles.map((file) => file.relativePath),
      ]),
    'The files of the runtime must be distinct',
  )
  .refine(
    ({ model }) =>
      areDistinct(
        [model, ...(model.additionalFiles ?? [])].map((file) => file.relativePath ?? file.fileName),
      ),
    'The files of the model must be distinct',
  )
  .refine(
    ({ runtime, model }) =>
      areDistinct([runtime, ...(runtime.additionalArchives ?? [])].map((file) => file.fileName)) &&
      areDistinct(
        [
          runtime,
          ...(runtime.additionalArchives ?? []),
          model,
          ...(model.additionalFiles ?? []),
        ].map((file) => file.id),
      ),
    'The artifacts must be distinct',
  );

export const localModelConfigurationSchema = z.strictObject({
  id,
  version,
  displayName: z.string().trim().min(1).max(120).optional(),
  model: modelArtifactSchema,
  /** Replaces the runtime of the device's backend. */
  runtimeProfile: z.enum(['windows-arm64-cuda-b11750']).optional(),
  inference: z
    .strictObject({
      /** The first one is the default. Without a list, every backend is supported. */
      backends: z.array(z.enum(localBackends)).min(1).optional(),
      contextSize: z.int().positive().optional(),
      maxOutputTokens: z.int().positive().optional(),
      gpuLayers: z.int().min(0).optional(),
      threads: z.int().positive().max(1024).optional(),
      batchSize: z.int().positive().optional(),
      microBatchSize: z.int().positive().optional(),
      /** "off" uses the settings above as they are, without fitting the model to the graphics cards. */
      fit: z.enum(['on', 'off']).optional(),
      isReasoning: z.boolean().optional(),
    })
    .refine(
      ({ batchSize, microBatchSize }) =>
        !microBatchSize || !batchSize || microBatchSize <= batchSize,
      'The micro batch size cannot exceed the batch size',
    )
    .default({}),
});

export type RuntimeArtifact = z.output<typeof runtimeArtifactSchema>;
export type ArtifactManifest = z.output<typeof artifactManifestSchema>;
export type LocalModelConfiguration = z.output<typeof localModelConfigurationSchema>;
export type ExecutableFormat = z.output<typeof executableFormat>;

/** One file to download, copy or reuse. */
export interface ArtifactFile {
  id: string;
  kind: 'runtime' | 'model';
  fileName: string;
  relativePath?: string;
  sourceUrl: string;
  sha256: string;
  sizeBytes: number;
}

export interface ArtifactPaths {
  rootDir: string;
  runtimeRoot: string;
  runtimePath: string;
  modelPath: string;
  /** Null for a runtime that is a single file. */
  runtimeArchivePath: string | null;
}

/** A complete, verified installation. */
export interface InstalledArtifacts extends ArtifactPaths {
  manifest: ArtifactManifest;
}

export interface ArtifactProgressEvent {
  artifactId: string;
  kind: 'runtime' | 'model';
  stage: 'downloading' | 'copying' | 'verifying' | 'extracting' | 'completed';
  receivedBytes: number;
  totalBytes: number;
  /** From 0 to 100. */
  percent: number;
}

export function isArtifactSourceUrl(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password, hostname } = new URL(address);
  if (username || password) return false;
  return (
    ['https:', 'file:'].includes(protocol) || (protocol === 'http:' && isLoopbackHost(hostname))
  );
}

function areDistinct(names: readonly string[]): boolean {
  return new Set(names.map((name) => name.toLowerCase())).size === names.length;
}
