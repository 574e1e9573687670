import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { type GitBranchChange, GitBranchWatcher } from '../workspaces/git-branch-watcher.ts';

const log = createCategoryLogger('GitBranches');

/** Yields each change of branch in the folders, and stops watching them when the reader stops. */
export async function* watchBranches(
  rootPaths: readonly string[],
  signal?: AbortSignal,
): AsyncGenerator<GitBranchChange, void> {
  const watcher = new GitBranchWatcher({ log });
  try {
    const changes = eventStream(watcher.onBranchChanged, signal);
    await Promise.all(rootPaths.map((folder) => watcher.watchGitBranch(folder)));
    yield* changes;
  } finally {
    watcher.close();
  }
}
