import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'rolldown';
import type { WorkerPlacement } from '#platform/app-runtime/protocol.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AppHostOptions } from '../app-host-process.ts';
import { resolveAppRuntimeBootstrapPaths } from '../bootstrap-paths.ts';

let programs: Promise<Map<string, string>> | undefined;

/** Confined workers see only bundled programs, so tests build them once. */
async function buildPrograms(): Promise<Map<string, string>> {
  const { output } = await build({
    input: {
      'uvt-host-bootstrap': path.resolve('src/platform/app-runtime/host/app-host.ts'),
      'uvt-worker-bootstrap': path.resolve('src/platform/app-runtime/worker/worker.ts'),
      'uvt-debugger-bootstrap': path.resolve('src/platform/app-runtime/worker/debugger.ts'),
    },
    platform: 'node',
    output: { entryFileNames: '[name].mjs' },
    write: false,
  });
  return new Map(output.map((file) => [file.fileName, 'code' in file ? file.code : '']));
}

export interface TestApplication {
  hostOptions: AppHostOptions;
  placement: WorkerPlacement;
}

/** Returns an application with one service of the given source, and an App Host that can run it. */
export async function createTestApplication(source: string): Promise<TestApplication> {
  const root = temporaryDirectory();
  const [runtime, packageRoot] = [path.join(root, 'uvt-runtime'), path.join(root, 'package')];
  for (const folder of [runtime, packageRoot]) mkdirSync(folder);
  programs ??= buildPrograms();
  for (const [name, code] of await programs) writeFileSync(path.join(runtime, name), code);
  writeFileSync(path.join(packageRoot, 'service.mjs'), source);
  return {
    hostOptions: resolveAppRuntimeBootstrapPaths(root, process.env, {
      nodeExecPath: process.execPath,
      executableDirectories: [],
    }),
    placement: {
      workerId: 'one:service',
      appId: 'one',
      installationId: 'installation',
      role: 'service',
      serviceId: 'service',
      packageRoot,
      file: 'service.mjs',
      globalName: 'nuvikwork',
      allowedHostCapabilities: ['data'],
    },
  };
}
