import { mkdir, readFile, writeFile } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { buildValues } from '#shared/build-values.ts';

interface VersionsFileOptions {
  userData: string;
  /** The file in which the virtual machine's image has its version. */
  vmVersionFile: string;
  getInstallType: () => string;
  listProcessors?: () => { model: string }[];
}

export const versionsFileName = 'versions.json';

/** Writes down which versions are installed on which system. */
export async function writeVersionsFile(
  sdkVersion: string,
  cliVersion: string,
  sdkCommit: string,
  cliCommit: string,
  { userData, vmVersionFile, getInstallType, listProcessors = os.cpus }: VersionsFileOptions,
): Promise<void> {
  const vm = await readFile(vmVersionFile, 'utf8').catch(() => '');
  const versions = {
    devizovev: getApplicationVersion(),
    devizovevCommit: buildValues.commitId,
    sdk: sdkVersion,
    sdkCommit,
    cli: cliVersion,
    cliCommit,
    vm: vm.trim(),
    osType: os.type(),
    osVersion: os.release(),
    arch: process.arch,
    cpuModel: listProcessors()[0]?.model.trim() || 'unknown',
    installType: getInstallType(),
    updatedAt: new Date().toISOString(),
  };
  await mkdir(userData, { recursive: true, mode: 0o700 });
  await writeFile(path.join(userData, versionsFileName), JSON.stringify(versions, null, 2), {
    mode: 0o600,
  });
}
