import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import { toShellPath } from '#platform/system/shell-paths.ts';

/** Names the files that receive the shell's state after a command. */
export interface StateCapturePaths {
  commandStatusPath: string;
  cwdCapturePath: string;
  environmentBeforePath: string;
  environmentAfterPath: string;
}

interface StateCaptureRequest extends Partial<StateCapturePaths> {
  command: string;
  commandStatusPath: string;
  unsetEnvironmentNames?: readonly string[];
}

/**
 * Wraps the command so that its exit status, directory and variables are written to files. Nothing is written
 * if the command exits the shell.
 */
export function wrapCommandForStateCapture(
  request: StateCaptureRequest,
  platform = process.platform,
): string {
  const { command, cwdCapturePath, unsetEnvironmentNames: unset = [] } = request;
  const quote = (file: string): string => quoteForBash(toShellPath(file, platform));
  const capture = (file?: string): string[] =>
    file ? [buildEnvironmentCaptureCommand(file, platform)] : [];
  return [
    ...(unset.length > 0 ? [`unset ${unset.join(' ')}`] : []),
    ...capture(request.environmentBeforePath),
    '{',
    command,
    '}',
    // A command that turns tracing on would otherwise print every variable below.
    '{ __devizovev_shell_status=$?; set +x; } 2>/dev/null',
    `printf %s "$__devizovev_shell_status" >| ${quote(request.commandStatusPath)}`,
    ...(cwdCapturePath ? [`pwd -P >| ${quote(cwdCapturePath)}`] : []),
    ...capture(request.environmentAfterPath),
    'exit $__devizovev_shell_status',
  ].join('\n');
}

/** Variables that look like secrets, and the application's own, are never written to disk. */
const uncaptured = [
  '__devizovev_*',
  ...['KEY', 'Key', 'key', 'SECRET', 'Secret', 'secret', 'TOKEN', 'Token', 'token'].map(
    (word) => `*${word}*`,
  ),
  'DEVIZOVEV_*',
  'DOVRI_*',
  'VZX_*',
];

/**
 * Bash sets the first of these itself. The others make bash or the system's loader run files with every command, which
 * nobody would see who approves the next one.
 */
const shellOwned =
  /^(?:_|PWD|SHLVL|BASH\w*|ENV|PS4|PROMPT_COMMAND|SHELLOPTS|(?:LD|DYLD)_\w+|GCONV_PATH|LOCPATH)$/;
/** The stars at either end of a name match anything. */
const uncapturedName = new RegExp(
  uncaptured.map((name) => `^${name}$`.replaceAll(/^\^\*|\*\$$/g, '')).join('|'),
);

/** A script can write what it likes into the captured state, such as a name that is a command. */
function isCarriedOver(name: string): boolean {
  return /^[A-Za-z_]\w*$/.test(name) && !shellOwned.test(name) && !uncapturedName.test(name);
}

export function buildEnvironmentCaptureCommand(path: string, platform = process.platform): string {
  const names = '"$__devizovev_env_names"';
  // The old bash of macOS needs a temporary file for a here-string, and a sandbox may not let it make one.
  const [before, after] =
    platform === 'darwin' ? [`printf '%s\\n' ${names} | `, ''] : ['', ` <<< ${names}`];
  return [
    '__devizovev_env_names="$(compgen -e)"',
    `${before}while IFS= read -r __devizovev_env_name; do case "$__devizovev_env_name" in ${uncaptured.join('|')}) ;; ` +
      `*) printf '%s=%s\\0' "$__devizovev_env_name" "\${!__devizovev_env_name}" ;; esac; ` +
      `done${after} >| ${quoteForBash(toShellPath(path, platform))}`,
    'unset __devizovev_env_names __devizovev_env_name',
  ].join('\n');
}

/** Returns the variables that the next command may start with. */
export function parseCapturedEnvironment(text: string): Map<string, string> {
  const records = text.split('\0').map((record): [string, string] => {
    const end = record.indexOf('=');
    return [record.slice(0, end), record.slice(end + 1)];
  });
  return new Map(records.filter(([name]) => isCarriedOver(name)));
}

/** Begins the name of each temporary directory that holds one command's state files. */
export const stateDirectoryPrefix = 'shell-state-';
