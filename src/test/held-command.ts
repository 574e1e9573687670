import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eventually } from './eventually.ts';
import { temporaryDirectory } from './temporary.ts';

export interface HeldCommand {
  command: string;
  /** Resolves once the command is running. */
  begun: () => Promise<void>;
  end: () => void;
}

/** Creates a shell command that runs until the test releases it. */
export function holdCommand(): HeldCommand {
  const directory = temporaryDirectory();
  const begunFile = path.join(directory, 'begun');
  const endFile = path.join(directory, 'end');
  return {
    // If the test is killed, the command ends once the directory is removed.
    command: `touch ${begunFile}; until test -e ${endFile} || ! test -e ${begunFile}; do sleep 0.02; done`,
    begun: () => eventually(() => existsSync(begunFile)).toBe(true),
    end: () => writeFileSync(endFile, ''),
  };
}
