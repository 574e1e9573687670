import { existsSync } from 'node:fs';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { canonicalizeRuntimePath } from '../access/runtime-paths.ts';
import { findGitDirectory, getPathAccess, type SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { requestAccessToolName } from '../sandbox-tools.ts';
import {
  extractDeniedPath,
  inferCopyOperation,
  inferOperation,
  inferPythonOperation,
  type InferredOperation,
} from './denied-access.ts';

interface FinishedCommand {
  command: string;
  cwd: string;
  /** The end of the command's output. */
  output: string;
  policy: SandboxPolicy;
}

const maxLineLength = 2000;
const maxLines = 50;
const maxExplanations = 5;

/** A hidden path may also read as missing, because it is not mounted at all. */
const refusal =
  /Operation not permitted|Permission denied|read-only file system|No such file or directory|Directory nonexistent/i;

/** These failures name no path, or none that an approval could open. */
const limits: [RegExp, string][] = [
  [
    /^(?:u?mount|unshare|nsenter|chroot|bwrap|sudo|su):/m,
    'Commands have no administrator rights and cannot change mounts. This cannot be approved; do not try again.',
  ],
  [
    /Connection refused|ECONNREFUSED|Couldn't connect to server|Failed to connect to|Network is unreachable|Could not resolve host|Temporary failure in name resolution|EAI_AGAIN|connect(?:\(.{0,500}\))?:? (?:ENOENT|EACCES|No such file|Permission denied)/,
    'Commands have a network of their own and cannot reach the ports or sockets of this computer. ' +
      'The internet can be reached only through the proxy in $https_proxy, with a program that uses it. ' +
      'A server is reachable only from the command that started it.',
  ],
];

/** Returns a line for each refusal in a command's output, which tells the agent what it can do about it. */
export function explainDenials(finished: FinishedCommand): string[] {
  const lines = finished.output.split('\n').map((line) => line.slice(0, maxLineLength).trimEnd());
  const refused = [...lines.keys()].filter((index) => refusal.test(lines[index]!)).slice(-maxLines);
  const files = new Set(refused.flatMap((index) => explainLine(lines, index, finished) ?? []));
  const text = lines.join('\n');
  const others = limits.filter(([pattern]) => pattern.test(text)).map(([, advice]) => advice);
  return [...Array.from(files).slice(0, maxExplanations), ...others].map(
    (explanation) => `[Sandbox] ${explanation}`,
  );
}

function explainLine(
  lines: string[],
  index: number,
  finished: FinishedCommand,
): string | undefined {
  const { command, cwd, policy } = finished;
  const line = lines[index]!;
  for (const reported of listPaths(line)) {
    const deniedPath = toRealPath(reported, cwd);
    if (deniedPath === null) continue;
    const operation = line.startsWith('PermissionError:')
      ? inferPythonOperation(lines, index)
      : (inferCopyOperation({ command, cwd, deniedPath }) ?? inferOperation(line));
    const explanation = explainPath(deniedPath, line, operation, policy);
    if (explanation) return explanation;
  }
  return undefined;
}

/**
 * GNU programs, Python and Node quote the path inside a sentence, a path with an apostrophe in double quotes. Bash may
 * name a relative one.
 */
function listPaths(line: string): string[] {
  const quoted = Array.from(
    line.matchAll(/"([^"]+)"|['‘]([^'’]+)['’]/g),
    ([, double, single]) => double ?? single,
  );
  const lastField = line.split(': ').at(-2);
  return [extractDeniedPath(line), ...quoted.toReversed(), lastField].flatMap((file) => file ?? []);
}

function explainPath(
  file: string,
  line: string,
  operation: InferredOperation,
  policy: SandboxPolicy,
): string | undefined {
  const access = getPathAccess(policy, file);
  const isReadOnlyError = /read-only file system/i.test(line);
  const isMissing = /No such file|nonexistent/.test(line);
  const isChange = isReadOnlyError || (operation !== 'read' && operation !== 'process');
  const request = `call ${requestAccessToolName} with access "${isChange ? 'write' : 'read'}" and run the command again`;
  if (access === 'readwrite') return undefined;
  if (access === 'denied')
    return isMissing ? undefined : `${file} is closed to commands. This cannot be approved.`;
  if (access === 'sensitive') {
    return `${file} is hidden, because it may hold keys or private data. Do without it. Only if the user asked for this very file, ${request}.`;
  }
  const repository = findGitDirectory(file);
  if (isChange && repository !== undefined) {
    return `${repository} is read-only, because Git runs programs that its files name. If the user wants this change to the repository, call ${requestAccessToolName} for ${repository} with access "write" and run the command again.`;
  }
  if (isMissing && !existsSync(file) && (access === 'readonly' || !isChange)) return undefined;
  if (operation === 'delete') return `${file} is read-only. Delete it with ${safeDeleteToolName}.`;
  if (isChange) {
    return `${file} is read-only. Write in the task's folder instead or, if the user wants it there, ${request}.`;
  }
  // A readable path that is refused all the same is closed by its own file permissions.
  if (access === 'readonly' && !isMissing) return undefined;
  return `${file} is outside the task's folders. If the task needs it, ${request}.`;
}

function toRealPath(file: string, cwd: string): string | null {
  try {
    return canonicalizeRuntimePath(file, cwd);
  } catch {
    // The output is arbitrary text, and need not name a valid path.
    return null;
  }
}
