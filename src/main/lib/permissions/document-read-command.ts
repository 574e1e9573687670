import { readdir, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { hasParentSegment, parsePlainCommand } from './shell-commands/plain-command.ts';

interface SkillDirectories {
  /** The skills as they ship with the application. */
  bundled: string;
  /** The user's copies, which the agent runs and the user may edit. */
  managed: string;
}

const officeScript = /[/\\](docx|xlsx|pptx|pdf)\.mjs$/;

/**
 * Returns true if the command does nothing but print a document from the task's folder with the unmodified
 * script of a built-in skill. The Read tool needs no approval for those files either.
 */
export async function isDocumentRead(
  command: string,
  { directory, taskFolder }: { directory: string; taskFolder: string },
  getSkillDirectories: () => SkillDirectories = getDefaultSkillDirectories,
): Promise<boolean> {
  const { words = [], redirection } = parsePlainCommand(command) ?? {};
  // The scripts open only the argument that follows "read". What comes after it selects a part of that file.
  const [program, script = '', action, document] = words;
  const skill = officeScript.exec(script)?.[1];
  if (program !== 'node' || !skill || action !== 'read' || !document || redirection) return false;
  // A relative script could also be an option of the interpreter, such as "-e…".
  if (!path.isAbsolute(script) || words.some(hasParentSegment)) return false;
  try {
    if (!isPathInside(taskFolder, await realpath(path.resolve(directory, document)))) return false;
    return await isUnmodifiedScript(script, skill, getSkillDirectories());
  } catch {
    // A path that cannot be checked needs approval like any other command.
    return false;
  }
}

async function isUnmodifiedScript(
  script: string,
  skill: string,
  { bundled, managed }: SkillDirectories,
): Promise<boolean> {
  const original = path.join(bundled, skill, 'scripts');
  const copy = path.join(await realpath(managed), skill, 'scripts');
  if ((await realpath(script)) !== path.join(copy, `${skill}.mjs`)) return false;
  // Node looks for optional packages beside the script first, so an added neighbour could run too.
  for (const name of await readdir(copy)) {
    const actual = await readFile(path.join(copy, name));
    if (!actual.equals(await readFile(path.join(original, name)))) return false;
  }
  return true;
}

function getDefaultSkillDirectories(): SkillDirectories {
  return {
    bundled: path.join(applicationDirectory(), 'dist/skills'),
    managed: getManagedSkillsDir(),
  };
}
