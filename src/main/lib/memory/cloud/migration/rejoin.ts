import path from 'node:path';
import { splitEntries } from '../../store/entry-text.ts';
import { projectRolloutLocalMemory } from '../replica/projected-files.ts';
import type { CloudMemoryService } from '../service/cloud-memory-service.ts';
import { planCoreEdit, planDailyEdit } from '../service/plan-edits.ts';
import { migrationDigest, readMigrationInput } from './local-source.ts';
import { openRolloutWorkspace, readProgress, retireRolloutWorkspace } from './rollout-workspace.ts';
import { writeStateFile } from './state-files.ts';

interface Options {
  service: CloudMemoryService;
  assertCurrent: () => void;
  /** Stops writes to the working copy until the returned function is called. */
  closeSource: () => () => void;
}

/** Brings to the cloud what was remembered while it was off, and ends the working copy. */
export async function rejoinCloudMemory({
  service,
  assertCurrent,
  closeSource,
}: Options): Promise<void> {
  const { root } = service.store;
  const { baseline, files } = await openRolloutWorkspace(root);
  const reopenSource = closeSource();
  try {
    const before = projectRolloutLocalMemory(baseline);
    const { files: after } = await readMigrationInput(files);
    const names = [...new Set([...before.keys(), ...Object.keys(after)])]
      .filter((name) => (before.get(name) ?? '') !== (after[name] ?? ''))
      .toSorted();
    const directory = path.dirname(files);
    const progressName = 'progress.json';
    const progress = await readProgress(
      path.join(directory, progressName),
      migrationDigest([names, after]),
    );
    for (; progress.next < names.length; progress.next += 1) {
      // Another attempt at the same file finds in the cloud what the first has written.
      await writeFile(service, names[progress.next]!, before, after);
      await writeStateFile(
        directory,
        progressName,
        { ...progress, next: progress.next + 1 },
        assertCurrent,
      );
    }
    await service.refresh(true);
    assertCurrent();
    await retireRolloutWorkspace(root);
  } catch (error) {
    reopenSource();
    throw error;
  }
}

async function writeFile(
  service: CloudMemoryService,
  name: string,
  before: ReadonlyMap<string, string>,
  after: Record<string, string>,
): Promise<void> {
  const [earlier, later] = [before.get(name) ?? '', after[name] ?? ''];
  if (name.startsWith('memory/')) {
    const date = path.basename(name, '.md');
    return service.edit((snapshot) => planDailyEdit(snapshot, date, earlier, later));
  }
  if (name !== 'MEMORY.md' && name !== 'USER.md') return undefined;
  const scope = name === 'USER.md' ? 'user' : 'memory';
  return service.edit(
    (snapshot) => planCoreEdit(snapshot, scope, splitEntries(earlier), splitEntries(later)),
    scope,
  );
}
