import path from 'node:path';
import type { ChunkingContext, CodeSplittingGroup } from 'rolldown';

const mainDirectory = path.resolve(import.meta.dirname, '../src/main');

/**
 * The files that the main process loads at each start, in this order. Each has the named modules with everything
 * that they import, except for what an earlier file has.
 */
const startupFiles = {
  entry: ['entry-app.ts'],
  /** Starts the browser. */
  shell: ['startup/entry/load-stages.ts'],
  /** Works even if the later files cannot be loaded. */
  rescue: [
    'startup/entry/start-failure.ts',
    'lib/desktop/mac-maintenance.ts',
    'lib/product/selective-migration/selective-environment.ts',
  ],
  /** Loads while the browser starts, and therefore has all that the first page asks for. */
  window: [
    'startup/main.ts',
    'startup/proxy.ts',
    'lib/observability/tracking-service.ts',
    'auth/post-login/start.ts',
    'auth/accounts.ts',
    'lib/remote-config/start.ts',
    'rpc/agent.ts',
    'rpc/app.ts',
    'rpc/auth.ts',
    'rpc/awareness.ts',
    'rpc/chats.ts',
    'rpc/desktop-presence.ts',
    'rpc/extension-relay.ts',
    'rpc/industry-editions.ts',
    'rpc/local-projects.ts',
    'rpc/settings.ts',
  ],
};

/** Bundles what each start needs into a few files, because Node.js takes about a millisecond for every file. */
export function groupStartupFiles(): CodeSplittingGroup {
  let fileOf: Map<string, string> | undefined;
  return {
    debugName: 'startup',
    name: (module, context) => (fileOf ??= assignModules(context)).get(module),
    includeDependenciesRecursively: false,
  };
}

function assignModules(context: ChunkingContext): Map<string, string> {
  const fileOf = new Map<string, string>();
  const assign = (file: string, modules: string[]): void => {
    const open = [...modules];
    for (let module = open.pop(); module; module = open.pop()) {
      const info = context.getModuleInfo(module);
      if (!info) throw new Error(`${module} is no part of the application`);
      if (fileOf.has(module)) continue;
      fileOf.set(module, file);
      open.push(...info.importedIds);
    }
  };
  for (const [file, modules] of Object.entries(startupFiles)) {
    assign(
      file,
      modules.map((module) => path.join(mainDirectory, module)),
    );
  }
  const startup = path.join(mainDirectory, 'startup');
  const { importedIds } = context.getModuleInfo(path.join(startup, 'declared-tasks.ts'))!;
  for (const module of [path.join(startup, 'tasks.ts'), ...importedIds]) {
    assign('services', context.getModuleInfo(module)!.dynamicallyImportedIds);
  }
  return fileOf;
}
