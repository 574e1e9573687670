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
