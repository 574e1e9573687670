import path from 'node:path';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import {
  readLiteralWords,
  readShellScript,
} from '#main/lib/permissions/shell-commands/read-script.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

interface ScriptCall {
  args: string[];
  environment: Record<string, string>;
  input: string;
}

/**
 * Reads a command that only runs one script of a skill, or of the application itself, with fixed words. So does every call
 * of an office script. Such a
 * command needs no shell, which Windows does not have. Returns undefined for any other command.
 */
export function readScriptCall(
  command: string,
  skillsDirectory = getManagedSkillsDir(),
): ScriptCall | undefined {
  const script = readShellScript(command);
  const [call, ...others] = script?.isPlainList ? script.commands : [];
  if (!call || others.length > 0) return undefined;
  const [program, file = '', ...args] = readLiteralWords(call.words) ?? [];
  const assignments = readLiteralWords(call.assignments);
  const isInSkill = path.isAbsolute(file) && isPathInside(skillsDirectory, path.normalize(file));
  // Another script may need the user's own version of Node.
  const isOurs = program === process.execPath || (program === 'node' && isInSkill);
  if (!isOurs || !file || !assignments) return undefined;
  // All output goes to the same place anyway.
  const [redirection, ...more] = call.redirections.filter(
    ({ operator, descriptor, target }) => `${descriptor}${operator}${target.value}` !== '2>&1',
  );
  const { body, descriptor, target } = redirection ?? {};
  if (more.length > 0 || descriptor || (redirection && !body)) return undefined;
  // Without quotes around its end mark, the shell also removes backslashes.
  const isChanged =
    body?.isExpanded || (target?.raw === target?.value && body?.text.includes('\\'));
  if (isChanged) return undefined;
  const environment = Object.fromEntries(
    assignments.map((each) => [
      each.slice(0, each.indexOf('=')),
      each.slice(each.indexOf('=') + 1),
    ]),
  );
  return { args: [file, ...args], environment, input: body?.text ?? '' };
}
