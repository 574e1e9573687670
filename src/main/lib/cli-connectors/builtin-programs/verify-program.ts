import { open } from 'node:fs/promises';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { runProgram, type RunProgram } from '#main/lib/system/run-program.ts';

type Platform = 'win32' | 'darwin' | 'linux';
export type ProgramArch = 'amd64' | 'arm64';

export interface VerificationRequest {
  filePath: string;
  /** Defaults to this computer's. */
  platform?: NodeJS.Platform;
  arch?: ProgramArch;
  /** Windows and macOS check who has signed the program. Signing changes the file, so it has no digest of its maker then. */
  requirePlatformSignature?: boolean;
  /** The digest that the program's maker has published. */
  upstreamSha256?: string;
  /** What `--version` must print. */
  version: string;
  sourceCommit?: string;
}

const VERIFY_TIMEOUT_MS = 15_000;
const MAX_VERSION_OUTPUT_BYTES = 64 * 1024;
const probeOptions = { timeout: VERIFY_TIMEOUT_MS, maxOutput: MAX_VERSION_OUTPUT_BYTES };

/** Throws unless the file is the expected program. It is started only after its signature or digest has been checked. */
export async function verifyBundledArtifact(
  request: VerificationRequest,
  run: RunProgram = runProgram,
): Promise<void> {
  const { filePath, platform = process.platform, upstreamSha256, version, sourceCommit } = request;
  await verifyExecutableArchitecture(filePath, platform, request.arch ?? normalizeBuiltinBinArch());
  const hasSignatures = platform === 'win32' || platform === 'darwin';
  if (request.requirePlatformSignature && hasSignatures) {
    await verifyPlatformSignature(filePath, platform, run);
  } else if (upstreamSha256 !== undefined && (await sha256OfFile(filePath)) !== upstreamSha256) {
    throw new Error('bundled nuvikwork CLI upstream SHA-256 mismatch');
  }
  const output = await readArtifactVersion(filePath, platform, run);
  if (!output.includes(version)) {
    throw new Error(`bundled nuvikwork CLI version mismatch: expected ${version}`);
  }
  if (sourceCommit !== undefined && !output.includes(sourceCommit)) {
    throw new Error('bundled nuvikwork CLI source commit mismatch');
  }
}

export async function readArtifactVersion(
  filePath: string,
  platform: NodeJS.Platform,
  run: RunProgram = runProgram,
): Promise<string> {
  const probe = () => run(filePath, ['--version'], probeOptions);
  let result = await probe();
  // The first start of a program on macOS waits for the system's own check.
  if (result.timedOut && platform === 'darwin') result = await probe();
  const { exitCode, signal = 'none', timedOut, truncated, stdout, stderr } = result;
  if (exitCode === 0 && !truncated) return `${stdout}\n${stderr}`;
  const facts = `code=${exitCode ?? 'none'}, signal=${signal}, timedOut=${timedOut}`;
  throw new Error(`Bundled artifact version probe failed: ${facts}`, { cause: stderr });
}

/** PowerShell would read any words after a command as a part of it, so the path is a variable. */
const signedFileVariable = 'NUVIKWORK_SIGNED_FILE';
const signatureScript = [
  `$signature = Get-AuthenticodeSignature -LiteralPath $env:${signedFileVariable}`,
  "if ($signature.Status -ne 'Valid') { exit 1 }",
].join('; ');

/** Throws unless the system trusts the program's signature. Linux has none. */
export async function verifyPlatformSignature(
  filePath: string,
  platform: NodeJS.Platform = process.platform,
  run: RunProgram = runProgram,
): Promise<void> {
  const checks: Partial<Record<NodeJS.Platform, [string, string[]]>> = {
    darwin: ['/usr/bin/codesign', ['--verify', '--strict', filePath]],
    win32: ['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', signatureScript]],
  };
  const check = checks[platform];
  if (!check) return;
  const env = { ...process.env, [signedFileVariable]: filePath };
  const { exitCode } = await run(...check, { ...probeOptions, env });
  if (exitCode !== 0) throw new Error('The signature of a bundled program is not valid');
}

export function normalizeBuiltinBinArch(arch: string = process.arch): ProgramArch {
  return arch === 'arm64' ? 'arm64' : 'amd64';
}

/** How each system's executables name their processor: in ELF, Mach-O and PE files. */
const machines: Record<Platform, Record<ProgramArch, number>> = {
  linux: { amd64: 0x3e, arm64: 0xb7 },
  darwin: { amd64: 0x01_00_00_07, arm64: 0x01_00_00_0c },
  win32: { amd64: 0x86_64, arm64: 0xaa_64 },
};
const headerBytes = 4096;

async function verifyExecutableArchitecture(
  filePath: string,
  platform: NodeJS.Platform,
  arch: ProgramArch,
): Promise<void> {
  const file = await open(filePath);
  const header = Buffer.alloc(headerBytes);
  try {
    await file.read(header);
  } finally {
    await file.close();
  }
  const expected = Object.entries(machines).find(([name]) => name === platform)?.[1][arch];
  if (expected === undefined || !readMachines(header, platform).includes(expected)) {
    throw new Error(`The bundled program is not made for ${platform} on ${arch}`);
  }
}

/** Returns the processors that the executable is made for, or none if it is not one of this system. */
function readMachines(header: Buffer, platform: NodeJS.Platform): number[] {
  if (platform === 'linux') {
    return header.toString('latin1', 0, 4) === '\u007FELF' ? [header.readUInt16LE(18)] : [];
  }
  if (platform === 'win32') {
    const start = header.readUInt32LE(0x3c);
    const isProgram = header.toString('latin1', 0, 2) === 'MZ' && start < headerBytes - 6;
    return isProgram && header.toString('latin1', start, start + 4) === 'PE\0\0'
      ? [header.readUInt16LE(start + 4)]
      : [];
  }
  if (header.readUInt32LE(0) === 0xfe_ed_fa_cf) return [header.readUInt32LE(4)];
  // A universal program lists one part for each processor.
  if (header.readUInt32BE(0) !== 0xca_fe_ba_be) return [];
  const count = Math.min(header.readUInt32BE(4), 16);
  return Array.from({ length: count }, (_, index) => header.readUInt32BE(8 + index * 20));
}
