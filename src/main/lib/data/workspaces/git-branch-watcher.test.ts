import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { GitBranchWatcher } from './git-branch-watcher.ts';

it('reports each change of branch once, even after overlapping requests to watch', async () => {
  const projectPath = temporaryDirectory();
  const git = (...args: string[]) => runProgram('git', args, { cwd: projectPath });
  await git('init', '--initial-branch', 'main');
  const watcher = new GitBranchWatcher({ log: silentLogger });
  onTestFinished(() => watcher.close());
  const changes = eventStream(watcher.onBranchChanged);
  const folders = [projectPath, projectPath, temporaryDirectory()];
  await Promise.all(folders.map((folder) => watcher.watchGitBranch(folder)));

  for (const branch of ['drafts', 'reports/final']) {
    await git('checkout', '-b', branch);
    expect((await changes.next()).value).toEqual({ projectPath, branch });
  }
});

it.skipIf(process.platform === 'win32')('does not wait for a pipe in place of HEAD', async () => {
  const projectPath = temporaryDirectory();
  mkdirSync(path.join(projectPath, '.git'));
  await runProgram('mkfifo', [path.join(projectPath, '.git/HEAD')]);
  const watcher = new GitBranchWatcher({ log: silentLogger });
  onTestFinished(() => watcher.close());
  await expect(watcher.watchGitBranch(projectPath)).resolves.toBeUndefined();
});
