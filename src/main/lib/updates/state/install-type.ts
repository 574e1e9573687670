import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { getExpectedEntryAppName } from '#main/lib/system/entry-names.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** "user": installed for the current user; "system": for all users. Others stand for an unknown type. */
export type InstallType = 'user' | 'system' | (string & {});

type RegistryRoot = 'HKEY_CURRENT_USER' | 'HKEY_LOCAL_MACHINE';

interface RegistryInstallInfo {
  type: InstallType | null;
  installLocation: string | null;
}

interface WindowsInstallTypeSources {
  markerType: InstallType | null;
  hkcu: RegistryInstallInfo | null;
  hklm: RegistryInstallInfo | null;
  currentInstallDir: string;
  /** What the path of the installation suggests. */
  pathHint: InstallType;
}

const registryTimeoutMs = 3000;

/** Returns what the Windows installer wrote into the registry, or null. */
export async function readInstallInfoFromRegistryRoot(
  root: RegistryRoot,
  runProgram: RunProgram,
): Promise<RegistryInstallInfo | null> {
  const key = [root, 'Software', getExpectedEntryAppName()].join('\\');
  try {
    const output = await readProgramOutput(runProgram, 'reg.exe', ['query', key], {
      timeout: registryTimeoutMs,
    });
    const read = (name: string) =>
      new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*\\S)`, 'im').exec(output)?.[1] ?? null;
    const [type, installLocation] = [read('InstallType'), read('InstallLocation')];
    return type === null && installLocation === null
      ? null
      : { type: normalizeInstallType(type), installLocation };
  } catch {
    // Copies that no installer has installed have no such key.
    return null;
  }
}

/** Returns the type in the installation's marker file, unless that was copied from another installation. */
export async function readInstallTypeFromMarker(
  installDir: string,
  log: CategoryLogger,
): Promise<InstallType | null> {
  const markerPath = path.join(installDir, 'resources', 'install-type.json');
  const marker = parseJson(await readFile(markerPath, 'utf8').catch(() => ''));
  if (!isRecord(marker)) return null;
  const { installLocation } = marker;
  if (typeof installLocation === 'string' && !isSameWindowsPath(installLocation, installDir)) {
    log.warn('[InstallType] Marker install location mismatch, ignoring marker', {
      markerPath,
      markerInstallLocation: installLocation,
      currentInstallDir: installDir,
    });
    return null;
  }
  return normalizeInstallType(marker.installType);
}

export function resolveWindowsInstallType({
  markerType,
  hkcu,
  hklm,
  currentInstallDir,
  pathHint,
}: WindowsInstallTypeSources): InstallType {
  const typeHere = (info: RegistryInstallInfo | null) =>
    info?.installLocation && isSameWindowsPath(info.installLocation, currentInstallDir)
      ? info.type
      : null;
  return (
    markerType ??
    typeHere(hkcu) ??
    typeHere(hklm) ??
    normalizeInstallType(pathHint) ??
    hkcu?.type ??
    hklm?.type ??
    pathHint
  );
}

function normalizeInstallType(value: unknown): InstallType | null {
  const type = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return type === 'user' || type === 'system' ? type : null;
}

function isSameWindowsPath(first: string, second: string): boolean {
  const [a, b] = [first, second].map((text) =>
    path.win32
      .normalize(text.trim())
      .replace(/(?<!\\)\\+$/, '')
      .toLowerCase(),
  );
  return a === b;
}
