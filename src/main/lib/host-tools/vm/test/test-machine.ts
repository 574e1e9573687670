import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { buildZip, serveFiles } from '#main/lib/system/test/archives.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DownloadManager } from '../../runtimes/downloads/download-manager.ts';
import type { VmDriver } from '../host/vm-driver.ts';
import { assembleVirtualMachine } from '../virtual-machine.ts';
import { VmLayout } from '../vm-layout.ts';

/** A Zstandard frame with one raw block that holds "disk". */
const compressedDisk = Buffer.from('28b52ffd20042100006469736b', 'hex');

export function createLayout(platform: NodeJS.Platform = 'darwin'): VmLayout {
  const [dataDirectory, resourcesDirectory] = [temporaryDirectory(), temporaryDirectory()];
  return new VmLayout({
    platform,
    arch: 'x64',
    isPackaged: true,
    dataDirectory,
    resourcesDirectory,
  });
}

/** Assembles the machine around the stand-in program and a local download server. */
export async function createTestMachine(
  overrides: Partial<Parameters<typeof assembleVirtualMachine>[0]> = {},
) {
  const layout = overrides.layout ?? createLayout();
  const program = layout.getProgramPath();
  mkdirSync(path.dirname(program));
  writeFileSync(
    program,
    `#!/bin/sh\nexec '${process.execPath}' '${path.join(import.meta.dirname, 'rirod.mjs')}' "$@"\n`,
    { mode: 0o755 },
  );
  const server = await serveFiles();
  const publish = async (kernel: string): Promise<void> => {
    const layer = (name: string, bytes: Buffer, md5: string) => {
      server.files.set(`/${name}`, bytes);
      return { url: `${server.origin}/${name}`, md5, sha256: sha256Hex(bytes) };
    };
    const files = { vmlinuz: kernel, initrd: 'i', 'install.sh': kernel, 'root/etc/motd': 'm' };
    const boot = layer('boot.zip', await buildZip(files), kernel);
    const disk = layer('disk.zst', compressedDisk, 'disk');
    const manifest = { version: kernel, artifacts: { [`${layout.platform}-x64`]: { boot, disk } } };
    server.files.set('/manifest.json', Buffer.from(JSON.stringify(manifest)));
  };
  await publish('1');
  const socket = layout.getExecSocketPath();
  const driver: VmDriver = {
    launch: async () => writeFileSync(socket, ''),
    isVirtualHostRunning: async () => existsSync(socket),
    stop: async () => rmSync(socket, { force: true }),
  };
  const events: unknown[] = [];
  const additionalDirectories: string[] = [];
  const readOnlyDirectories: string[] = [];
  const machine = assembleVirtualMachine({
    layout,
    driver,
    machine: {
      platform: layout.platform,
      arch: 'x64',
      env: {},
      getMachine: () => 'x86_64',
      isTranslated: async () => false,
    },
    mcp: { start: async () => '/mcp.sock', stop() {} },
    addresses: {},
    broadcast: (_channel, payload) => events.push(payload),
    getConversation: () => ({ chatId: "chat'; id", additionalDirectories, readOnlyDirectories }),
    downloads: new DownloadManager({ log }),
    getManifestUrl: () => `${server.origin}/manifest.json`,
    isCn: false,
    fetch,
    runProgram,
    statfs: async () => ({ bavail: 2 ** 30, bsize: 4096 }),
    delay: async () => {},
    taskPollIntervalMs: 10,
    log,
    ...overrides,
  });
  onTestFinished(() => machine.host.stop());
  return {
    ...machine,
    layout,
    driver,
    server,
    publish,
    events,
    additionalDirectories,
    readOnlyDirectories,
  };
}
