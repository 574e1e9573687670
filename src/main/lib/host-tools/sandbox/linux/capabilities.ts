import { realpathSync } from 'node:fs';
import type { VzxLinuxErrorCode } from './linux-error.ts';
import {
  type LinuxRuntime,
  type ProbeHost,
  type ProbeResult,
  probeTimeoutMs,
  systemProbeHost,
} from './linux-runtime.ts';

const systemBwrap = '/usr/bin/bwrap';
export const systemSocat = '/usr/bin/socat';
const fuseDevice = '/dev/fuse';
const selfTestTimeoutMs = 15_000;

/** The last two alternatives are Bubblewrap's own words for a kernel switch and for a limit of zero. */
const namespaceFailure =
  /uid map|user namespace|permission denied|operation not permitted|no permissions to creat|max_[a-z]+_namespaces/i;

export interface LinuxCapabilities {
  ready: boolean;
  reason: string | null;
  errorCode: VzxLinuxErrorCode | null;
  fuseAvailable: boolean;
  protectedFsReason: string | null;
  /** The real path of the Bubblewrap program in use. */
  selectedBwrap: string | null;
}

/** Root keeps its capabilities unless they are dropped, and could then unmount the masks. */
export const isolationArguments = [
  '--unshare-all',
  '--unshare-user',
  '--cap-drop',
  'ALL',
  '--die-with-parent',
];

export function unavailableCapabilities(
  reason: string,
  errorCode: VzxLinuxErrorCode = 'VZX_LINUX_BWRAP_UNAVAILABLE',
): LinuxCapabilities {
  return {
    ready: false,
    reason,
    errorCode,
    fuseAvailable: false,
    protectedFsReason: null,
    selectedBwrap: null,
  };
}

/** Finds a Bubblewrap that can create a sandbox on this computer. */
export function probeVzxLinuxCapabilities(
  runtime: LinuxRuntime,
  host = systemProbeHost,
): LinuxCapabilities {
  const failures: string[] = [];
  for (const candidate of [runtime.bundledBwrap, systemBwrap].filter(host.exists)) {
    const smoke = runSmokeTest(candidate, [], host);
    if (smoke.status !== 0) {
      failures.push(`${candidate}: ${describeFailure(smoke) || 'Bubblewrap smoke test failed'}`);
      continue;
    }
    if (!host.exists(systemSocat)) return unavailableCapabilities(`${systemSocat}: not installed`);
    const protectedFs = probeProtectedFs(runtime, candidate, host);
    return {
      ready: true,
      reason: null,
      errorCode: null,
      fuseAvailable: protectedFs.ok,
      protectedFsReason: protectedFs.ok ? null : protectedFs.detail,
      selectedBwrap: realpathSync(candidate),
    };
  }
  const reason = failures.join('; ') || `${systemBwrap}: not installed`;
  const code = namespaceFailure.test(reason) ? 'VZX_LINUX_USERNS_UNAVAILABLE' : undefined;
  return { ...unavailableCapabilities(reason, code), fuseAvailable: host.exists(fuseDevice) };
}

/** Runs an empty command under the same isolation as real commands. */
export function runSmokeTest(bwrap: string, options: string[], host: ProbeHost): ProbeResult {
  const mounts = ['--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc'];
  const args = [...isolationArguments, ...options, ...mounts, '/bin/sh', '-c', ':'];
  return host.run(bwrap, args, probeTimeoutMs);
}

/** Returns whether Bubblewrap takes open files in place of paths. Distributions have added that to older versions. */
export function canMountDescriptors(bwrap: string, host: ProbeHost): boolean {
  return host.run(bwrap, ['--help'], probeTimeoutMs).stdout.includes('--ro-bind-fd');
}

function probeProtectedFs(
  { protectedFs, launcher }: LinuxRuntime,
  bwrapPath: string,
  host: ProbeHost,
): { ok: boolean; detail: string } {
  if (!host.exists(fuseDevice)) {
    return { ok: false, detail: 'Linux VZX Protected FS requires /dev/fuse' };
  }
  const version = host.run(protectedFs, ['--sandbox-version'], probeTimeoutMs);
  if (version.status !== 0 || version.stdout.trim() !== '2') {
    const detail =
      'Linux VZX requires multi-mount Protected FS sandbox version 2; rebuild the Linux runtime';
    return { ok: false, detail };
  }
  const tool = host.run(launcher, ['--check-fuse-mount-tool'], probeTimeoutMs);
  if (tool.status !== 0) {
    const detail = describeFailure(tool) || 'Linux VZX FUSE mount tool is unavailable';
    return { ok: false, detail };
  }
  const selfTest = host.run(protectedFs, ['--self-test', '--bwrap', bwrapPath], selfTestTimeoutMs);
  return { ok: selfTest.status === 0, detail: describeFailure(selfTest) };
}

function describeFailure({ stderr, error }: ProbeResult): string {
  return `${stderr}${error?.message ?? ''}`.trim();
}
