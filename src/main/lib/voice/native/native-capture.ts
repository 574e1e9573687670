import { readdir } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import { createMacPermissions } from '#main/lib/app-connectors/apple/create-mac-permissions.ts';
import { voiceNativeCaptureGate } from '#main/lib/config/gates/catalogue.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createNativeVoiceCaptureCapability } from './capture-capability.ts';
import { type RunCodesign, verifyNativeResourceSignatures } from './code-signatures.ts';
import { adaptKxaudioAddon, type KxaudioModule } from './kxaudio-module.ts';

interface LoadDeps {
  /** Contains the add-on `kxaudio.node` and the libraries that it needs. */
  directory: string;
  /** The program that loads the add-on. */
  hostPath: string;
  runCodesign: RunCodesign;
  load: (file: string) => unknown;
}

/** Loads the native audio host. Throws unless whoever signed this program has signed every file of it. */
export async function loadKxaudio(
  { directory, hostPath, runCodesign, load }: LoadDeps,
  signal: AbortSignal,
): Promise<KxaudioModule | undefined> {
  const entries = await readdir(directory, { recursive: true, withFileTypes: true });
  const files = entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => path.join(entry.parentPath, entry.name));
  await verifyNativeResourceSignatures(hostPath, files, { signal, run: runCodesign });
  return adaptKxaudioAddon(load(path.join(directory, 'kxaudio.node')));
}

/** Runs macOS's own `codesign`, whatever else is on the search path. */
export function createCodesignRunner(run: RunProgram): RunCodesign {
  return async (args, signal) => {
    const { exitCode, stdout, stderr } = await run('/usr/bin/codesign', args, { signal });
    if (exitCode === 0) return { stdout, stderr };
    throw Object.assign(new Error('codesign failed'), { code: exitCode, stderr });
  };
}

const log = createCategoryLogger('NativeVoiceCapture');
const loadTimeoutMs = 10_000;

const capability = new LazyService(() =>
  createNativeVoiceCaptureCapability({
    supported: process.platform === 'darwin',
    readEnabled: () =>
      voiceNativeCaptureGate.get() &&
      AppProfile.effective?.voice?.policy?.nativeCaptureEnabled !== false,
    load: (signal) =>
      loadKxaudio(
        {
          directory: path.join(applicationDirectory(), 'resources', 'bin', 'kxaudio'),
          hostPath: process.execPath,
          runCodesign: createCodesignRunner(runProgram),
          load: createRequire(import.meta.url),
        },
        signal,
      ),
    timeoutMs: loadTimeoutMs,
    fallback: (reason) => log.info('Pages capture the microphone themselves', { reason }),
    microphoneGranted: isMicrophoneGranted,
  }),
);
export const getNativeCaptureCapability = capability.get;

let wasGranted = false;

/** macOS ends an application when the user takes the permission away, so it is asked only until it is granted. */
export async function isMicrophoneGranted(): Promise<boolean> {
  wasGranted ||= await createMacPermissions(process.platform, log).checkPermission('microphone');
  return wasGranted;
}

/** Returns whether pages can record with the native audio host now. The first call may load it. */
export function isNativeVoiceCaptureEnabled(): Promise<boolean> {
  return getNativeCaptureCapability().resolve();
}
