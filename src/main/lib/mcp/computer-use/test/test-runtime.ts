import path from 'node:path';
import type { ResourceDownloadFailure } from '#main/lib/observability/resource-download-failure.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { buildZip, serveFiles } from '#main/lib/system/test/archives.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ArchiveLoader } from '../runtime/archives.ts';
import { MacPlugin } from '../runtime/mac-plugin.ts';
import { ComputerUseRuntime } from '../runtime/runtime-installer.ts';
import { macFiles, RuntimePaths } from '../runtime/runtime-paths.ts';

const echoServer = path.join(import.meta.dirname, '../../test/echo-server.mjs');

/** This script stands in for the native runtime. */
export const runtimeScript = `#!/bin/sh\nexec '${process.execPath}' '${echoServer}' plain\n`;

/** Assembles the installer around a local download server. `release` publishes and pins a version. */
export async function createTestRuntime(platform: string, arch = 'x64', env = {}) {
  const server = await serveFiles();
  const pinned = { version: '', url: `${server.origin}/runtime.zip`, sha256: '' };
  const release = async (version: string): Promise<void> => {
    const zip = await buildZip({
      'computer-use.exe': runtimeScript,
      'plugin.json': JSON.stringify({ version }),
      '.mcp.json': JSON.stringify({ mcpServers: { cu: { command: macFiles.runtimeExecutable } } }),
      [macFiles.runtimeExecutable]: runtimeScript,
      [macFiles.infoPlist]: '<key>CFBundleIdentifier</key>\n<string> test.runtime </string>',
    });
    server.files.set('/runtime.zip', zip);
    Object.assign(pinned, { version, sha256: sha256Hex(zip).toUpperCase() });
  };
  await release('1');
  const byArch = { amd64: pinned, arm64: pinned };
  const bySystem = { mac: byArch, windows: byArch };
  const releases = { nuvikwork: bySystem, zevudazevud: bySystem };
  const resourcesDirectory = temporaryDirectory();
  const paths = new RuntimePaths({
    platform,
    arch,
    env,
    home: temporaryDirectory(),
    resourcesDirectory,
    isPackaged: true,
    mayBundleRuntime: false,
    source: { releases, productKey: 'nuvikwork', cdnOrigin: server.origin },
    log,
  });
  /** Holds what the next signature checks display. After them the signature is official. */
  const signatures: string[] = [];
  const toolCalls: string[] = [];
  const runProgram: RunProgram = async (file, args) => {
    toolCalls.push([file, ...args].join(' '));
    const stderr = (args[0] === '-d' && signatures.shift()) || 'TeamIdentifier=OURS';
    const exitCode = stderr.includes('not signed') ? 1 : 0;
    return { exitCode, stdout: '', stderr, timedOut: false, truncated: false };
  };
  const failures: ResourceDownloadFailure[] = [];
  const waits: number[] = [];
  const archives = new ArchiveLoader({
    machine: { platform, arch },
    fetch,
    delay: async (milliseconds) => void waits.push(milliseconds),
    trackFailure: (failure) => failures.push(failure),
    log,
  });
  const mac = new MacPlugin({ runProgram, teamIdentifier: 'OURS', log });
  const runtime = new ComputerUseRuntime({ paths, archives, mac, log });
  const observed = { signatures, toolCalls, failures, waits };
  return { runtime, paths, resourcesDirectory, server, release, pinned, ...observed };
}
