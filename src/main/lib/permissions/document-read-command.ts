import { readdir, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { hasParentSegment, parsePlainCommand } from './plain-command.ts';

interface SkillDirectories {
  /** The skills as they ship with the application. */
  bundled: string;
  /** The user's copies, which the agent runs and the user may edit. */
  managed: string;
}

/** Picks, for the read script of each built-in skill, the arguments that name documents. */
const documentArguments = new Map<string, (args: string[]) => string[]>([
  ['docx', (args) => args],
  ['pptx', (args) => args],
  ['pdf', (args) => args.map((arg) => arg.replace(/:[\d,-]+$/, ''))],
  ['xlsx', (args) => args.filter((arg) => arg !== '--formulas').slice(0, 1)],
]);

/**
 * Returns true if the command does nothing but print documents from the task's folder with the unmodified
 * read script of a built-in skill. The Read tool needs no approval for those files either.
 */
export async function isDocumentRead(
  command: string,
  { directory, taskFolder }: { directory: string; taskFolder: string },
  getSkillDirectories: () => SkillDirectories = getDefaultSkillDirectories,
): Promise<boolean> {
  const { words = [], redirection } = parsePlainCommand(command) ?? {};
  const [program, script = '', ...args] = words;
  const skill = /\/scripts\/read_(\w+)\.py$/.exec(script)?.[1] ?? '';
  const documents = documentArguments.get(skill)?.(args) ?? [];
  if (program !== 'python3' || redirection || documents.length === 0) return false;
  // A relative script could also be an option of the interpreter, such as "-c…".
  if (!path.isAbsolute(script) || words.some(hasParentSegment)) return false;
  try {
    for (const document of documents) {
      if (!isPathInside(taskFolder, await realpath(path.resolve(directory, document))))
        return false;
    }
    return await isUnmodifiedReadScript(script, skill, getSkillDirectories());
  } catch {
    // A path that cannot be checked needs approval like any other command.
    return false;
  }
}

async function isUnmodifiedReadScript(
  script: string,
  skill: string,
  { bundled, managed }: SkillDirectories,
): Promise<boolean> {
  const original = path.join(bundled, skill, 'scripts');
  const copy = path.join(await realpath(managed), skill, 'scripts');
  if ((await realpath(script)) !== path.join(copy, `read_${skill}.py`)) return false;
  // Python imports from the script's directory first, so an added or edited neighbour would run too.
  for (const name of await readdir(copy)) {
    const actual = await readFile(path.join(copy, name));
    if (!actual.equals(await readFile(path.join(original, name)))) return false;
  }
  return true;
}

function getDefaultSkillDirectories(): SkillDirectories {
  return {
    bundled: path.join(applicationDirectory(), 'resources/skills'),
    managed: getManagedSkillsDir(),
  };
}
