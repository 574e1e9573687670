import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'rolldown';
import { onTestFinished, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createGuestPolicy } from '../../packages/security-policy.ts';
import type { WorkbenchPackage } from '../../packages/types.ts';
import type { RuntimeServices } from '../package-process.ts';
import { RovodizEdkHookRegistry } from '../sdk-hooks.ts';
import { IdentityWorkbenchRuntime, type WorkbenchRuntimeDeps } from '../workbench-runtime.ts';

let program: Promise<string> | undefined;

/** Confined workers see only bundled programs, so tests build the one for workbenches once. */
async function buildProgram(): Promise<string> {
  const { output } = await build({
    input: path.resolve('src/platform/app-runtime/workbench/worker.ts'),
    platform: 'node',
    write: false,
  });
  return output[0].code;
}

export interface TestPackage extends WorkbenchPackage {
  /** Replaces the code, as an update does. */
  write: (source: string) => void;
}

/** Returns an installed package with this code in `ensureRuntime`. */
export function createTestPackage(
  source: string,
  { id = 'notes', declared = {}, ...changes }: Partial<TestPackage> & TestPackageOptions = {},
): TestPackage {
  const directory = realpathSync(temporaryDirectory());
  const bundle = path.join(directory, 'dist/notes.mjs');
  mkdirSync(path.dirname(bundle));
  mkdirSync(path.join(directory, 'ui'));
  writeFileSync(path.join(directory, 'manifest.json'), '{}');
  const write = (code: string): void =>
    writeFileSync(
      bundle,
      `export const workbench = { async ensureRuntime(host) { ${code} }, teardown: () => globalThis.teardown?.() };`,
    );
  write(source);
  const paths = { devPath: bundle, prodResourcePath: bundle };
  return {
    source: 'discovered',
    manifest: { id, name: 'Notes', version: '1.0.0' },
    enabled: true,
    mcpServerName: id,
    directory,
    allowedOrigins: [],
    config: {
      vadavorId: id,
      packageRoot: { devPath: directory, prodResourcePath: directory },
      mcp: {
        serverName: id,
        eager: false,
        security: createGuestPolicy(declared),
        bundle: { ...paths, exportName: 'workbench' },
      },
    },
    ...changes,
    write,
  };
}

interface TestPackageOptions {
  id?: string;
  /** The `mcp` object of the manifest. */
  declared?: Record<string, unknown>;
}

/** Runs packages for a signed-in identity, with the real gateway, until the test ends. */
export async function startTestWorkbenches(
  packages: readonly WorkbenchPackage[],
  overrides: Partial<WorkbenchRuntimeDeps> = {},
) {
  const test = await startTestRuntime();
  const { runtime, scope } = test;
  const programs = temporaryDirectory();
  program ??= buildProgram();
  writeFileSync(path.join(programs, 'uvt-workbench-bootstrap.mjs'), await program);
  const services = {
    confirm: vi.fn<RuntimeServices['confirm']>(async () => ({ approved: true })),
    fetchOpenApi: vi.fn<RuntimeServices['fetchOpenApi']>(async () => ({
      ok: true,
      status: 200,
      data: 'answer',
    })),
    fetchWeb: vi.fn<RuntimeServices['fetchWeb']>(async () => ({
      status: 200,
      headers: {},
      text: 'page',
    })),
    executeInFrames: async () => undefined,
    listFrameOrigins: () => [],
  };
  const hooks = new RovodizEdkHookRegistry(silentLogger);
  const dataDirectory = temporaryDirectory();
  const open = (): IdentityWorkbenchRuntime => {
    const workbenches = new IdentityWorkbenchRuntime({
      scope: scope!,
      registry: {
        init: async () => {},
        refresh: async () => {},
        get: (id) => packages.find(({ manifest }) => manifest.id === id),
      },
      clients: runtime.pool.applications,
      isServerNameTaken: (name) => runtime.pool.get(scope!, name) !== undefined,
      hooks,
      dataDirectory,
      programs,
      services,
      readWorkspace: async () => undefined,
      log: silentLogger,
      ...overrides,
    });
    onTestFinished(() => workbenches.dispose());
    return workbenches;
  };
  const workbenches = open();
  /** Calls a tool of the package as a view or an agent does, and returns the text of its result. */
  const call = async (name: string, input = {}, signal = new AbortController().signal) => {
    const route = { upstreamName: 'notes', originalToolName: name };
    const options = { signal, subChatId: 'sub-chat', cwd: '/work' };
    const { content } = await runtime.pool.callTool(scope!, route, input, options);
    return content.map((block) => (block.type === 'text' ? block.text : '')).join('');
  };
  const asUser = <Result>(work: () => Result): Result => runWithChatIdentityScope(scope!, work);
  return {
    ...test,
    scope: scope!,
    workbenches,
    open,
    services,
    hooks,
    dataDirectory,
    call,
    asUser,
  };
}
