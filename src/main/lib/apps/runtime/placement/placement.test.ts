import { describe, expect, test } from 'vitest';
import { parseWorkerCapacityLimits } from './worker-capacity.ts';
import {
  resolveLegacyRuntimePolicy,
  resolveRuntimePolicy,
  validateRuntimePolicy,
} from './runtime-policy.ts';
import { SameInstallationThreadsPlacement, type WorkerRequest } from './worker-placement.ts';

const request: WorkerRequest = {
  workerId: 'one:main',
  appId: 'one',
  installationId: 'installation',
  role: 'app',
  packageRoot: '/apps/one',
  file: 'dist/main.mjs',
  globalName: 'nuvikwork',
  allowedHostCapabilities: [],
};

describe('placement', () => {
  test.each<[Partial<WorkerRequest>, string | undefined]>([
    [{}, undefined],
    [{ requestedIsolation: 'dedicated' }, undefined],
    [{ requestedIsolation: 'app' }, 'same-installation'],
    [{ requestedIsolation: 'shared', role: 'service' }, 'same-installation'],
    [{ requestedIsolation: 'app', entry: { kind: 'bundle' } }, undefined],
    [{ requestedIsolation: 'app', executionMode: 'native' }, undefined],
  ])('a worker with %o shares its process: %s', (change, processSharing) => {
    const plan = new SameInstallationThreadsPlacement().plan([{ ...request, ...change }]);
    expect(plan.workers).toMatchObject([{ workerId: 'one:main' }]);
    expect(plan.workers[0]!.processSharing).toBe(processSharing);
  });
});

test('limits are taken as they are or refused', () => {
  expect(parseWorkerCapacityLimits({ maxProcesses: 2 })).toEqual({ maxProcesses: 2 });
  for (const value of [null, [], { maxProcesses: 0 }, { maxCells: 1.5 }, { maxThreads: 1 }]) {
    expect(() => parseWorkerCapacityLimits(value)).toThrow(TypeError);
  }
});

const cell = { processScope: 'cell', threadScope: 'process-main', realm: 'native' };
const installation = { processScope: 'installation', threadScope: 'cell', realm: 'native' };
const contexts = { processScope: 'pool', threadScope: 'installation', realm: 'cell-context' };

test.each([
  [[], 'requires complete recipe candidates'],
  [[cell, installation], 'Fallback cannot widen process sharing'],
  [[cell, { ...cell, threadScope: 'cell' }], 'additional JS Worker threads'],
  [[contexts, cell], 'Fallback cannot remove required Cell Contexts'],
  [[{ ...contexts, realm: 'native' }], 'require Cell Contexts'],
  [[{ ...cell, threadScope: 'installation' }], 'cannot span dedicated Cell processes'],
  [
    [
      { ...cell, id: 'same' },
      { ...cell, id: 'same' },
    ],
    'Duplicate candidate recipe: same',
  ],
  [[{ ...cell, id: ' x' }], 'Invalid recipe ID'],
])('the policy %j is refused with "%s"', (recipes, message) => {
  const candidates = recipes.map((recipe, index) => ({ id: `recipe-${index}`, ...recipe }));
  expect(() => validateRuntimePolicy(candidates)).toThrow(message);
});

test('a fallback may isolate more than the first recipe', () => {
  const fallback = { ...cell, id: 'second', realm: 'cell-context' };
  expect(validateRuntimePolicy([{ id: 'first', ...contexts }, fallback])).toHaveLength(2);
});

test('the profile decides which applications may share a process', () => {
  const listed = resolveRuntimePolicy({ threadCompatibleAppIds: ['one'] });
  expect(listed.resolveInstalled({ appId: 'one' }).requestedIsolation).toBe('app');
  expect(listed.resolveInstalled({ appId: 'two' }).requestedIsolation).toBe('dedicated');
  expect(listed.revision).not.toBe(resolveLegacyRuntimePolicy([]).revision);

  const archiveSha256 = 'a'.repeat(64);
  const composed = resolveRuntimePolicy({
    threadCompatibleAppIds: ['two'],
    platform: 'linux',
    composition: {
      schemaVersion: 1,
      recipes: [
        { id: 'pool', ...contexts, threadScope: 'cell', realm: 'native' },
        { id: 'threads', ...installation },
      ],
      assignments: [
        {
          appId: 'one',
          archiveSha256,
          platforms: ['linux'],
          candidateRecipes: ['pool', 'threads'],
        },
      ],
      capacity: { maxProcesses: 3 },
    },
  });
  expect(composed.capacity).toEqual({ maxProcesses: 3 });
  const isolationOf = (appId: string, sha256: string) =>
    composed.resolveInstalled({ appId, archiveSha256: sha256 }).requestedIsolation;
  expect(isolationOf('one', archiveSha256)).toBe('app');
  // Another version of the application has not been tested with the recipe.
  expect(isolationOf('one', 'b'.repeat(64))).toBe('dedicated');
  expect(isolationOf('two', archiveSha256)).toBe('dedicated');
});
