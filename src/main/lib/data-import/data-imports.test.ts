import { expect, onTestFinished, test, vi } from 'vitest';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { AvailableSource } from './available-sources.ts';
import { DataImports } from './data-imports.ts';
import { noResources } from './resources/source-resources.ts';

const request = {
  source: 'halvo',
  tasks: { mode: 'time' as const, range: 'all' as const },
  resources: [],
};

/** A source that is never read to its end, or that has no tasks. */
function createSource(isEndless: boolean): AvailableSource {
  return {
    id: 'halvo',
    strategy: {
      name: 'Halvo',
      isVisible: () => true,
      findResources: async () => noResources,
      findMemory: async () => null,
      tasks: {
        isInstalled: async () => true,
        open: async (signal) =>
          isEndless
            ? new Promise((_resolve, reject) => {
                signal.addEventListener('abort', () => reject(signal.reason as Error));
              })
            : null,
      },
    },
  };
}

test('reports which data the user imports', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const track = vi.spyOn(trackingService, 'track').mockImplementation(() => {});
    onTestFinished(() => track.mockRestore());
    const memory = { workspaceId: 'w', targetRevision: 'r', keepExisting: false };
    const imports = new DataImports();
    const all = { ...request, memory: { ...memory, backupConfirmed: true } };
    imports.start(createSource(true), all);
    const source = 'halvo';
    expect(track.mock.calls.map(([event]) => event)).toEqual([
      { event_type: 'data_import_start', source, scope_mode: 'time', task_range: 'all' },
      { event_type: 'settings_workspace_memory_import_clk', source, overwrite: true },
    ]);
    await imports.close();
  }));

test('shows an import from its first moment on, and after a restart that it was interrupted', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const imports = new DataImports();
    const shown = imports.watch();
    expect((await shown.next()).value).toBeNull();
    imports.start(createSource(true), request);
    expect((await shown.next()).value).toMatchObject({ state: 'running', sourceName: 'Halvo' });
    await imports.close();

    const restarted = new DataImports();
    const read = async () => (await restarted.watch().next()).value;
    const interrupted = { state: 'ended', outcome: { failure: { code: 'IMPORT_INTERRUPTED' } } };
    expect(await read()).toMatchObject(interrupted);
    await runWithTestIdentity(async () => expect(await read()).toBeNull(), 'someone else');
    restarted.control('close');
    expect(await read()).toBeNull();

    const progress = restarted.watch();
    restarted.start(createSource(false), request);
    for await (const run of progress) if (run?.state === 'ended') break;
    await restarted.close();
    expect(await read()).toBeNull();
  }));
