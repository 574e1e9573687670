import { appendFileSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SkillDirectoryWatcher } from '../../skill-management/skill-directory-watcher.ts';
import { watchDirectories } from './watch-directories.ts';
import { watchTree } from './watch-tree.ts';

const scopeOf = (identityKey: string): LocalIdentityScope => ({
  identityKey,
  identityVersion: 1,
  activationId: `activation of ${identityKey}`,
});

function createWatcher(watch: typeof watchDirectories) {
  const home = temporaryDirectory();
  const identity = new Emitter();
  const at = { user: 'ann' as string | undefined, isBlocked: false, changes: 0 };
  const watcher = new SkillDirectoryWatcher({
    managedDirectory: path.join(home, 'managed'),
    getPersonalDirectory: ({ identityKey }) => path.join(home, identityKey),
    identity: {
      getLocalIdentityStatus: () =>
        at.user ? { state: 'active', scope: scopeOf(at.user) } : { state: 'signed_out' },
      onLocalIdentityStatusChanged: identity.on,
    },
    isAdmissionBlocked: () => at.isBlocked,
    isScopeActive: ({ identityKey }) => identityKey === at.user,
    watch,
    onSkillsChanged() {
      at.changes += 1;
    },
    quietPeriodMs: 20,
    log: silentLogger,
  });
  const stop = watcher.start();
  onTestFinished(stop);
  return { home, identity, at, watcher, stop };
}

test('an edited skill is announced, also after another user has signed in', async () => {
  const { home, identity, at, watcher } = createWatcher(watchDirectories);
  for (const user of ['ann', 'bob']) {
    at.user = user;
    identity.emit();
    await expect(watcher.refreshSkillDirectoryWatcher()).resolves.toBeUndefined();
    const document = path.join(home, user, 'report/SKILL.md');
    mkdirSync(path.dirname(document));
    writeFileSync(document, 'First');
    await eventually(() => at.changes).toBeGreaterThan(0);
    at.changes = 0;
    await eventually(() => {
      // A new folder is watched a moment after it has appeared.
      appendFileSync(document, '.');
      return at.changes;
    }).toBeGreaterThan(0);
    at.changes = 0;
  }
});

test('edits are still announced after files and folders were replaced', async () => {
  const root = path.join(temporaryDirectory(), 'skills');
  const outside = temporaryDirectory();
  const place = (folder: string): void => {
    mkdirSync(path.join(folder, 'parts'), { recursive: true });
    for (const name of ['SKILL.md', 'parts/one.md'])
      writeFileSync(path.join(folder, name), 'First');
  };
  place(path.join(root, 'report'));
  place(path.join(outside, 'linked'));
  symlinkSync(path.join(outside, 'linked'), path.join(root, 'linked'));
  symlinkSync(root, path.join(root, 'report/loop'));
  let changes = 0;
  const onChange = (): void => void (changes += 1);
  const errors: unknown[] = [];
  onTestFinished(watchTree(root, { onChange, onError: (error) => errors.push(error) }));
  const expectNotice = async (change: () => void): Promise<void> => {
    // Earlier events must not pass for this one's.
    await eventually(async () => {
      const before = changes;
      await delay(50);
      return changes - before;
    }).toBe(0);
    changes = 0;
    change();
    await eventually(() => changes).toBeGreaterThan(0);
  };
  const document = path.join(root, 'report/SKILL.md');
  for (let round = 0; round < 2; round += 1) {
    await expectNotice(() => {
      writeFileSync(`${outside}/new.md`, 'Saved');
      renameSync(`${outside}/new.md`, document);
    });
    await expectNotice(() => appendFileSync(document, '.'));
  }
  await expectNotice(() => {
    place(path.join(outside, 'update'));
    rmSync(path.join(root, 'report'), { recursive: true });
    renameSync(path.join(outside, 'update'), path.join(root, 'report'));
  });
  await expectNotice(() => appendFileSync(document, '.'));
  await expectNotice(() => appendFileSync(path.join(root, 'report/parts/one.md'), '.'));
  await expectNotice(() => appendFileSync(path.join(outside, 'linked/SKILL.md'), '.'));
  expect(errors).toEqual([]);
});

test('the watcher changes over once for each set of folders, one after the other', async () => {
  const calls: string[] = [];
  let failure: Error | undefined;
  const { home, identity, at, watcher } = createWatcher(async (roots) => {
    const names = roots.map((root) => path.basename(root)).join('+');
    calls.push(`open ${names}`);
    if (failure) throw failure;
    return () => void calls.push(`close ${names}`);
  });
  identity.emit();
  await watcher.refreshSkillDirectoryWatcher();
  expect(calls).toEqual(['open managed+ann']);

  // The request for "bob" is overtaken before its turn.
  await watcher.withSkillDirectoryWatcherPaused(path.join(home, 'ann'), async () => {
    at.user = 'bob';
    identity.emit();
    at.user = undefined;
    identity.emit();
  });
  await watcher.refreshSkillDirectoryWatcher();
  expect(calls.splice(0)).toEqual(['open managed+ann', 'close managed+ann', 'open managed']);

  at.isBlocked = true;
  await watcher.refreshSkillDirectoryWatcher();
  expect(calls.splice(0)).toEqual(['close managed']);

  at.isBlocked = false;
  failure = new Error('Too many watches');
  await expect(watcher.refreshSkillDirectoryWatcher()).rejects.toThrow('Too many watches');
  failure = undefined;
  await watcher.refreshSkillDirectoryWatcher();
  expect(calls).toEqual(['open managed', 'open managed']);
});

test('a change during a pause for other folders is announced after it', async () => {
  let change = (): void => {};
  const { home, at, watcher } = createWatcher(async (_roots, onChange) => {
    change = onChange;
    return () => {};
  });
  await watcher.refreshSkillDirectoryWatcher();
  await watcher.withSkillDirectoryWatcherPaused(path.join(home, 'other'), async () => {
    change();
    expect(at.changes).toBe(0);
  });
  await eventually(() => at.changes).toBe(1);
});
