import { isHarmony } from '#main/lib/system/entry-names.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface MachineFacts {
  platform: string;
  /** The architecture of this process. */
  arch: string;
  /** Returns the machine name that the operating system reports. */
  getMachine: () => string;
  /** Returns whether this process runs under Rosetta 2, or under the arm64 translation of Windows. */
  isTranslated: () => Promise<boolean>;
  env: NodeJS.ProcessEnv;
}

interface ArchCheck {
  mismatch: boolean;
  binaryArch: string;
  hardwareArch: string;
  platform: string;
}

const knownMachines = new Map([
  ['x86_64', 'x86_64'],
  ['amd64', 'x86_64'],
  ['x64', 'x86_64'],
  ['arm64', 'arm64'],
  ['aarch64', 'arm64'],
  ['x86', 'ia32'],
  ['i386', 'ia32'],
  ['i686', 'ia32'],
]);

/** Returns the hardware's architecture on Windows, which hides it from a translated process. */
export function resolveCompatibleMachineArch(
  reportedMachine: string,
  programArch: string,
  isTranslated: boolean,
  processorArchitecture?: string,
  processorArchitew6432?: string,
): { machine: string; source: string } {
  const normalize = (name = '') => knownMachines.get(name.trim().toLowerCase());
  const candidates = {
    translation: isTranslated && programArch === 'x64' ? 'arm64' : undefined,
    os: normalize(reportedMachine),
    program: programArch === 'arm64' ? 'arm64' : undefined,
    PROCESSOR_ARCHITEW6432: normalize(processorArchitew6432),
    PROCESSOR_ARCHITECTURE: normalize(processorArchitecture),
  };
  const [source = 'unknown', machine = 'unknown'] =
    Object.entries(candidates).find(([, name]) => name) ?? [];
  return { machine, source };
}

async function getRealMachineArch(facts: MachineFacts, log: CategoryLogger): Promise<string> {
  const { platform, arch, env } = facts;
  const isTranslated = await facts.isTranslated();
  if (platform === 'darwin' && isTranslated) {
    log.info('Rosetta 2 translation detected, real hardware arch is arm64');
    return 'arm64';
  }
  const reported = facts.getMachine();
  if (platform !== 'win32' || (arch !== 'arm64' && !isTranslated)) return reported;
  const resolved = resolveCompatibleMachineArch(
    reported,
    arch,
    isTranslated,
    env.PROCESSOR_ARCHITECTURE,
    env.PROCESSOR_ARCHITEW6432,
  );
  if (resolved.source !== 'os') {
    const fields = { reported, ...resolved, arch, platform };
    log.info('Resolved machine architecture through compatibility fallback', fields);
  }
  return resolved.machine;
}

/** Compares this build with the hardware. Reports no mismatch if the hardware cannot be identified. */
export async function detectArchMismatch(
  facts: MachineFacts,
  log: CategoryLogger,
): Promise<ArchCheck> {
  const { platform, arch: binaryArch } = facts;
  const machine = await getRealMachineArch(facts, log).catch(() => binaryArch);
  const usesKernelNames = platform === 'linux' || isHarmony(platform);
  const names: Partial<Record<string, string>> = {
    x86_64: 'x64',
    ...(usesKernelNames && { aarch64: 'arm64' }),
  };
  const hardwareArch = names[machine] ?? machine;
  const check = { mismatch: hardwareArch !== binaryArch, binaryArch, hardwareArch, platform };
  if (check.mismatch) log.warn('Architecture mismatch detected', check);
  return check;
}
