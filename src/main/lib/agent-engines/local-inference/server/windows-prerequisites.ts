import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, type ErrorCode, errorCode } from '#shared/errors.ts';
import { resolveInstallRoot } from '../artifacts/artifact-paths.ts';
import type { DeviceSnapshot, LocalArchitecture } from '../artifacts/types.ts';
import { readPeMachine } from '../artifacts/verification.ts';
import { normalizeLocalWindowsDirectory } from '../artifacts/windows-paths.ts';
import { runStandaloneWindowsCommand } from '../host/windows-command.ts';

/** Says what the user's computer lacks. */
export class LocalInferencePrerequisiteError extends CodedError {
  readonly category: 'disk' | 'driver';

  constructor(category: 'disk' | 'driver', code: ErrorCode, message: string, cause?: unknown) {
    super(code, { message, ...(cause !== undefined && { cause }) });
    this.category = category;
  }
}

/** Describes a file without following links. */
export type MetadataReader = (
  file: string,
) => Promise<Pick<Stats, 'isFile' | 'isDirectory' | 'isSymbolicLink'>>;

/** What the checks read of the system. */
export interface PrerequisiteDeps {
  environment: NodeJS.ProcessEnv;
  readMetadata: MetadataReader;
  readPeMachine: (file: string) => Promise<LocalArchitecture | null>;
}

export const thisSystem: PrerequisiteDeps = {
  environment: process.env,
  readMetadata: (file) => lstat(file),
  readPeMachine: (file) => readPeMachine(file),
};

const volumeQueryTimeoutMs = 30_000;

/** The libraries of the Microsoft Visual C++ v14 runtime that llama.cpp loads. */
export const vcRuntimeLibraries: Readonly<Record<LocalArchitecture, readonly string[]>> = {
  x64: ['vcruntime140.dll', 'vcruntime140_1.dll', 'msvcp140.dll'],
  arm64: ['vcruntime140.dll', 'msvcp140.dll'],
};

/** Returns the nearest existing directory of an install path. Throws if a link or junction leads to it. */
export async function resolveInstallVolumeDirectory(
  directory: string,
  readMetadata: MetadataReader = thisSystem.readMetadata,
  platform = process.platform,
): Promise<string> {
  const rules = platform === 'win32' ? path.win32 : path.posix;
  const target = resolveInstallRoot(directory, platform);
  let nearest: string | undefined;
  for (let current = target; ; current = rules.dirname(current)) {
    const entry = await readIfPresent(current, readMetadata);
    if (entry?.isSymbolicLink()) {
      const message = `Install path crosses a symbolic link or junction: ${current}`;
      throw new LocalInferencePrerequisiteError('disk', 'WINDOWS_INSTALL_REPARSE_POINT', message);
    }
    if (entry?.isDirectory()) nearest ??= current;
    if (current === rules.dirname(current)) break;
  }
  if (nearest !== undefined) return nearest;
  throw volumeError(`Unable to resolve the install volume for ${directory}`);
}

/** Returns the type of the file system that holds the install path, such as "NTFS". */
export async function readInstallVolumeFileSystem(
  directory: string,
  deps: {
    readMetadata?: MetadataReader;
    runCommand?: (args: readonly string[], timeout: number) => Promise<{ stdout: string }>;
  } = {},
): Promise<string> {
  const { runCommand = runStandaloneWindowsCommand } = deps;
  const existing = await resolveInstallVolumeDirectory(directory, deps.readMetadata, 'win32');
  const encoded = Buffer.from(existing, 'utf16le').toString('base64');
  const script = [
    "$ErrorActionPreference = 'Stop'",
    `$path = [Text.Encoding]::Unicode.GetString([Convert]::FromBase64String('${encoded}'))`,
    '(Get-Volume -FilePath $path).FileSystemType',
  ].join('; ');
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', script];
  const unreadable = 'Unable to inspect the Windows install volume';
  const { stdout } = await runCommand(args, volumeQueryTimeoutMs).catch((error: unknown) => {
    throw volumeError(unreadable, error);
  });
  const type = stdout.trim().toUpperCase();
  if (/^[A-Z][\w-]{0,31}$/.test(type)) return type;
  throw volumeError(unreadable);
}

/** Throws unless the Visual C++ libraries of the architecture are installed. */
export async function assertVcRuntimeAvailable(
  architecture: LocalArchitecture,
  deps: PrerequisiteDeps = thisSystem,
): Promise<void> {
  const name = `Microsoft Visual C++ v14 ${architecture} runtime dependency`;
  for (const library of vcRuntimeLibraries[architecture]) {
    try {
      if (await isSystemLibrary(library, architecture, deps)) continue;
    } catch (error) {
      if (isMissing(error)) {
        const message = `${name} is missing: ${library}`;
        throw driverError('WINDOWS_VC_RUNTIME_UNAVAILABLE', message, error);
      }
      throw vcInspectionError(name, library, error);
    }
    throw vcInspectionError(name, library);
  }
}

/** Throws unless the computer has a Qualcomm Adreno GPU with its OpenCL driver. */
export async function assertAdrenoOpenClAvailable(
  device: DeviceSnapshot,
  deps: PrerequisiteDeps = thisSystem,
): Promise<void> {
  const isAdreno = device.gpus.some(
    ({ id = '', vendor = '', model }) =>
      /adreno/i.test(model) && /qualcomm|qcom/i.test(`${vendor} ${model} ${id}`),
  );
  if (!isAdreno) {
    throw driverError(
      'WINDOWS_ADRENO_UNAVAILABLE',
      'The OpenCL Adreno backend requires a detected Qualcomm Adreno GPU',
    );
  }
  const message = 'The Qualcomm OpenCL driver runtime is unavailable';
  try {
    if (await isSystemLibrary('OpenCL.dll', undefined, deps)) return;
  } catch (error) {
    throw driverError('WINDOWS_OPENCL_RUNTIME_UNAVAILABLE', message, error);
  }
  throw driverError('WINDOWS_OPENCL_RUNTIME_UNAVAILABLE', message);
}

/** Throws unless the computer has a graphics driver with the Vulkan loader for x64. */
export async function assertVulkanLoaderAvailable(
  device: DeviceSnapshot,
  deps: PrerequisiteDeps = thisSystem,
): Promise<void> {
  const code = 'WINDOWS_VULKAN_UNAVAILABLE';
  if (device.os.architecture !== 'x64' || !device.gpus.some(hasDriverVersion)) {
    throw driverError(
      code,
      'Vulkan requires an x64 host and a GPU driver; select CPU explicitly when unavailable',
    );
  }
  const message = 'A native Windows x64 Vulkan loader is required';
  try {
    if (await isSystemLibrary('vulkan-1.dll', 'x64', deps)) return;
  } catch (error) {
    throw driverError(code, message, error);
  }
  throw driverError(code, message);
}

export function hasDriverVersion({ driverVersion }: { driverVersion?: string }): boolean {
  return Boolean(driverVersion?.trim());
}

/** Returns whether the library is a plain file of the system, and one for this architecture if that matters. */
async function isSystemLibrary(
  library: string,
  architecture: LocalArchitecture | undefined,
  { environment, readMetadata, readPeMachine: readMachine }: PrerequisiteDeps,
): Promise<boolean> {
  const directory = environment.SystemRoot || environment.WINDIR || '';
  const root = normalizeLocalWindowsDirectory(directory, 'Windows system root');
  const file = path.win32.join(root, 'System32', library);
  if (!(await readMetadata(file)).isFile()) return false;
  return architecture === undefined || (await readMachine(file)) === architecture;
}

async function readIfPresent(file: string, readMetadata: MetadataReader) {
  try {
    return await readMetadata(file);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');
}

function volumeError(message: string, cause?: unknown): Error {
  const code = 'WINDOWS_INSTALL_VOLUME_UNAVAILABLE';
  return new LocalInferencePrerequisiteError('disk', code, message, cause);
}

function driverError(code: ErrorCode, message: string, cause?: unknown): Error {
  return new LocalInferencePrerequisiteError('driver', code, message, cause);
}

function vcInspectionError(name: string, library: string, cause?: unknown): Error {
  const message = `${name} exists but could not be safely validated: ${library}`;
  return driverError('WINDOWS_VC_RUNTIME_INSPECTION_FAILED', message, cause);
}
