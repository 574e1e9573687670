// Measures what full memory files add to the start of a turn.
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { AwarenessManager } from '#main/lib/memory/reminders/awareness-manager.ts';
import { MemoryStore } from '#main/lib/memory/store/memory-store.ts';
import {
  buildChatBlock,
  getTodayDate,
  updateDailyNote,
} from '#main/lib/memory/tools/daily-notes.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { median, report } from './figures.ts';

const runs = 50;

async function measure(work: (run: number) => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work(run);
    times.push(performance.now() - start);
  }
  return median(times);
}

const directory = mkdtempSync(path.join(realpathSync(tmpdir()), 'nuvikwork-bench-'));
const roots = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
installIdentityStartupRoots(roots, roots);
AppProfile.bootstrap(profileDefinition);
try {
  await runWithTestIdentity(async () => {
    const store = MemoryStore.getInstance();
    const entries = Array.from(
      { length: 100 },
      (_, index) => `Fact ${index}: ${'tea '.repeat(18)}`,
    );
    await store.replaceEntries('memory', () => entries);
    await store.replaceEntries('user', () => entries.slice(0, 50));
    const notes = Array.from({ length: 30 }, (_, chat) =>
      buildChatBlock(`chat-${chat}`, 'Work', 'Wrote the report. '.repeat(30)),
    );
    await updateDailyNote(getTodayDate(), () => notes.join('\n\n'));
    const manager = new AwarenessManager('default', 'session');
    await manager.rebuildBootstrapReminder();
    const first = await measure((run) =>
      new AwarenessManager('default', `session-${run}`).rebuildBootstrapReminder(),
    );
    report({ name: 'Memory at the start of a new task', value: first, unit: 'ms', aim: 10 });
    const later = await measure(() => manager.getChangeReminders());
    report({ name: 'Memory at the start of a later turn', value: later, unit: 'ms', aim: 10 });
  });
} finally {
  rmSync(directory, { recursive: true, force: true });
}
