import path from 'node:path';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { readSingleCall } from '#main/lib/permissions/shell-commands/single-call.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

interface ScriptCall {
  args: string[];
  environment: Record<string, string>;
  input: string;
}

/**
 * Reads a command that only runs one script of a skill, or of the application itself, with fixed words. Each call of an
 * office script is one. Such a command needs no shell, which Windows does not have. Returns undefined for any other command.
 */
export function readScriptCall(
  command: string,
  skillsDirectory = getManagedSkillsDir(),
): ScriptCall | undefined {
  const { words = [], assignments = [], input = '', inputFile } = readSingleCall(command) ?? {};
  const [program, file = '', ...args] = words;
  const isInSkill = path.isAbsolute(file) && isPathInside(skillsDirectory, path.normalize(file));
  // Another script may need the user's own version of Node.
  const isOurs = program === process.execPath || (program === 'node' && isInSkill);
  if (!isOurs || !file || inputFile !== undefined) return undefined;
  const environment = Object.fromEntries(
    assignments.map((each) => [
      each.slice(0, each.indexOf('=')),
      each.slice(each.indexOf('=') + 1),
    ]),
  );
  return { args: [file, ...args], environment, input };
}
