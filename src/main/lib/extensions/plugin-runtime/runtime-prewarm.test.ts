import { EventEmitter, once } from 'node:events';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { PluginRuntime } from './plugin-runtime.ts';
import { PluginRuntimeSourceWatchers } from './source-watchers/source-watchers.ts';
import { PluginRuntimePrewarm } from './runtime-prewarm.ts';
import { salesKit } from '../plugins/test/plugins.ts';
import { openPlugins } from '../plugins/test/service.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';

/** Opens a runtime with one plugin. While `gate` is closed, reading the sources does not finish. */
function openPrewarm() {
  const { install, roots, home, scope } = openPlugins();
  const rootPath = install('kit', salesKit());
  mkdirSync(roots.custom, { recursive: true });
  const watchers = new PluginRuntimeSourceWatchers({ log });
  const gate = Object.assign(new EventEmitter(), { isClosed: false });
  let reads = 0;
  const runtime = new PluginRuntime({
    listSources: async () => [{ rootPath, source: 'market' }],
    resolveActivePlugins: async () => undefined,
    loadOrdinarySkills: async () => {
      reads++;
      gate.emit('read');
      if (gate.isClosed) await once(gate, 'open');
      return { plugins: [], errorCount: 0 };
    },
    sourceDirectories: () => [roots.market, roots.custom],
    cacheDirectory: () => path.join(home, 'cache'),
    watchers,
    log,
  });
  onTestFinished(() => runtime.dispose());
  const prewarm = new PluginRuntimePrewarm({ runtime, watchers });
  return {
    gate,
    runtime,
    reads: () => reads,
    run: (isCurrent = () => true) =>
      runWithChatIdentityScope(scope, () =>
        prewarm.prewarmMainSessionPluginRuntimeConfig({ isCurrent }),
      ),
    rebuild: () =>
      runWithChatIdentityScope(scope, () => prewarm.buildTrackedUncachedConfigAfterSourceWrites()),
  };
}

test('the next turn reuses what was read in advance', async () => {
  const { run, rebuild, reads } = openPrewarm();
  expect(await run(() => false)).toBe(false);
  expect(reads()).toBe(0);
  expect(await run()).toBe(true);
  expect(await run()).toBe(true);
  expect(reads()).toBe(1);
  await rebuild();
  expect(reads()).toBe(2);
});

test('does not start while the sources are read anyway, or after the end of the runtime', async () => {
  const { gate, run, rebuild, reads, runtime } = openPrewarm();
  gate.isClosed = true;
  const isReading = once(gate, 'read');
  const build = rebuild();
  await isReading;
  expect(await run()).toBe(false);
  expect(reads()).toBe(1);
  gate.emit('open');
  await build;
  await runtime.dispose();
  expect(await run()).toBe(false);
  await expect(rebuild()).rejects.toThrow('The plugin runtime has ended');
});
