import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { CommandJournal } from './command-journal.ts';
import { protectRepositories } from './protect-repositories.ts';

/** Starts the record of a command that creates a repository whose settings run a program. */
async function plant(journal: CommandJournal, folder: string): Promise<() => string> {
  const { policy, known } = await protectRepositories({
    strictReadControl: false,
    readwritePaths: [folder],
    readonlyPaths: [],
    deniedPaths: [],
    sensitivePaths: [],
    homeDirectory: '/home/ann',
  });
  await journal.begin(policy, known);
  execFileSync('git', ['init', '-q', path.join(folder, 'new')]);
  execFileSync('git', ['-C', path.join(folder, 'new'), 'config', 'core.fsmonitor', 'touch x']);
  return () => readFileSync(path.join(folder, 'new/.git/config'), 'utf8');
}

it('disarms at the next start what a command was creating when the application crashed', async () => {
  const directory = temporaryDirectory();
  const [earlier, current] = [temporaryDirectory(), temporaryDirectory()].map((folder) =>
    realpathSync(folder),
  );
  const readEarlier = await plant(new CommandJournal(directory), earlier!);
  const journal = new CommandJournal(directory);
  const readCurrent = await plant(journal, current!);
  await journal.finishEarlier();
  expect(readEarlier()).not.toContain('fsmonitor');
  expect(readEarlier()).toContain('bare = false');
  // This command is still running.
  expect(readCurrent()).toContain('fsmonitor');
  expect(readdirSync(directory)).toHaveLength(1);
});
