import { EventEmitter } from 'node:events';
import { mkdirSync, renameSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isRecord } from '#shared/json.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { skillText, writeFiles } from '../test/plugin-fixture.ts';
import { PluginRuntimeSourceWatchers } from './source-watchers.ts';
import type { OnSourceEvent } from './watch-directories.ts';
import { type SubscribeNatively, watchWindowsNativeSource } from './watch-windows.ts';

type Deps = Partial<ConstructorParameters<typeof PluginRuntimeSourceWatchers>[0]>;

async function watchSkills(deps: Deps = {}) {
  const root = path.join(temporaryDirectory(), 'home');
  const skills = path.join(root, 'skills');
  const document = path.join(skills, 'a/SKILL.md');
  writeFiles(skills, { 'a/SKILL.md': skillText('a', 'One') });
  mkdirSync(path.join(root, 'plugins'));
  const debug = vi.fn<typeof silentLogger.debug>();
  const watchers = new PluginRuntimeSourceWatchers({ log: { ...silentLogger, debug }, ...deps });
  onTestFinished(() => watchers.disposePluginRuntimeSourceWatchers());
  const directories = [skills, path.join(root, 'plugins')];
  await watchers.watchPluginRuntimeSources(directories);
  const reasons = () =>
    debug.mock.calls
      .filter(([message]) => message === 'Plugin Runtime source revision advanced')
      .map(([, details]) => (isRecord(details) ? String(details.reason) : ''));
  return { root, document, directories, watchers, reasons };
}

test('an edited skill is noticed at once, and a rewrite with the same content is not', async () => {
  const { watchers, document, directories, reasons } = await watchSkills();
  await eventually(() => watchers.state).toBe('ready');
  await watchers.watchPluginRuntimeSources(directories.toReversed());
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  const { revision } = watchers;
  writeFileSync(document, skillText('a', 'One'));
  await watchers.waitForPluginRuntimeSourceSettled();
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  expect(watchers.revision).toEqual(revision);
  expect(reasons()).toEqual([]);
  writeFileSync(document, skillText('a', 'Two'));
  await eventually(reasons).toEqual(['watch-event-runtime-entry']);
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  expect(watchers.revision).not.toEqual(revision);
  expect(watchers.revision?.plugin).toBe(revision?.plugin);
});

test('a folder that could not be read is looked at again in the next turn', async () => {
  const { root, watchers } = await watchSkills();
  const loop = path.join(root, 'skills/loop');
  symlinkSync('loop', loop);
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  expect(watchers.revision).toBeUndefined();
  unlinkSync(loop);
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  expect(watchers.revision).toBeDefined();
});

test.each(['skills', 'plugins'])('a linked folder in "%s" counts like any other', async (kind) => {
  const { root, watchers } = await watchSkills();
  const linked = path.join(root, 'elsewhere');
  writeFiles(linked, { 'SKILL.md': skillText('b', 'One') });
  symlinkSync(linked, path.join(linked, 'loop'));
  symlinkSync(linked, path.join(root, kind, 'b'));
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  const { revision } = watchers;
  expect(revision).toBeDefined();
  writeFileSync(path.join(linked, 'SKILL.md'), skillText('b', 'Two more'));
  await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
  expect(watchers.revision).not.toEqual(revision);
});

test('a plugin that is installed and changed gives another revision, without any event', async () => {
  const { watchers, root } = await watchSkills({ platform: 'linux' });
  const revisions = new Set<string | undefined>();
  const note = async () => {
    await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
    revisions.add(watchers.revision?.plugin);
  };
  await note();
  writeFiles(path.join(root, 'plugins/kit'), { 'deep/er/script.py': '1' });
  await note();
  writeFiles(path.join(root, 'plugins/kit'), { 'deep/er/script.py': '22' });
  await note();
  await note();
  expect(revisions.size).toBe(3);
});

test('what cannot be watched is read anew for every turn', async () => {
  const { watchers } = await watchSkills({ platform: 'openharmony' });
  expect(watchers.state).toBe('degraded');
  expect(watchers.canReusePluginRuntimeRevisionCache()).toBe(false);
  expect(await watchers.waitForPluginRuntimeSourceWatcherReady()).toBe(false);

  const { watchers: others } = await watchSkills();
  await others.watchPluginRuntimeSources([temporaryDirectory()]);
  expect(others.state).toBe('degraded');

  const { watchers: refused } = await watchSkills({
    platform: 'win32',
    watchWindows: () =>
      Object.assign(new EventEmitter<{ error: [unknown] }>(), {
        ready: Promise.reject(new Error('Too many watchers')),
        close: () => {},
      }),
  });
  await eventually(() => refused.state).toBe('degraded');

  const { watchers: replaced, root, document } = await watchSkills();
  await eventually(() => replaced.state).toBe('ready');
  renameSync(root, `${root}-old`);
  mkdirSync(root);
  writeFileSync(document.replace(root, `${root}-old`), skillText('a', 'Two'));
  await eventually(() => replaced.state).toBe('degraded');
});

test('sources that never come to rest do not hold up a turn for ever', async () => {
  const { watchers } = await watchSkills();
  const changing = setInterval(() => watchers.markSourceChanged('watch-event'), 20);
  onTestFinished(() => clearInterval(changing));
  watchers.markSourceChanged('watch-event');
  await expect(watchers.waitForPluginRuntimeSourceSettled()).rejects.toThrow(
    'Plugin Runtime sources did not settle within 5 seconds',
  );
}, 15_000);

test('on Windows the watcher is closed while the application writes', async () => {
  const open = new Set<object>();
  const { watchers, directories, reasons } = await watchSkills({
    platform: 'win32',
    watchWindows() {
      const watcher = Object.assign(new EventEmitter<{ error: [unknown] }>(), {
        close: () => void open.delete(watcher),
      });
      open.add(watcher);
      return watcher;
    },
  });
  const write = watchers.withPluginRuntimeSourceWrite(directories[0]!, async () => {
    expect(open.size).toBe(0);
    await watchers.withPluginRuntimeSourceWrite(directories[0]!, async () => {});
    return 'written';
  });
  const second = watchers.withPluginRuntimeSourceWrite(directories[0]!, async () => {});
  expect(await write).toBe('written');
  await second;
  expect(open.size).toBe(1);
  expect(reasons().filter((reason) => reason.startsWith('managed-write'))).toEqual([
    'managed-write-start',
    'managed-write-finish',
    'managed-write-start',
    'managed-write-finish',
  ]);
});

test("the system's own watcher on Windows reports relative paths until it is closed", async () => {
  let emit: Parameters<SubscribeNatively>[1] = () => {};
  const unsubscribe = vi.fn<() => void>();
  const onEvent = vi.fn<OnSourceEvent>();
  const subscribe: SubscribeNatively = async (_root, onEvents) => {
    emit = onEvents;
    return unsubscribe;
  };
  const system = { platform: 'win32', subscribe } as const;
  const watcher = watchWindowsNativeSource('/home', onEvent, system);
  await watcher.ready;
  emit(null, [
    { type: 'update', path: '/home/skills/a' },
    { type: 'delete', path: '/home' },
  ]);
  watcher.close();
  watcher.close();
  emit(null, [{ type: 'update', path: '/home/b' }]);
  expect(onEvent.mock.calls).toEqual([
    ['change', 'skills/a'],
    ['rename', undefined],
  ]);
  expect(unsubscribe).toHaveBeenCalledTimes(1);
  const elsewhere = watchWindowsNativeSource('/home', onEvent, { ...system, platform: 'linux' });
  await expect(elsewhere.ready).rejects.toThrow('unavailable on this platform');
});
