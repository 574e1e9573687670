/** Where the shell writes what the next command starts from. */
export interface StateCapturePaths {
  commandStatusPath: string;
  cwdCapturePath: string;
  environmentBeforePath: string;
  environmentAfterPath: string;
}

interface StateCaptureRequest extends StateCapturePaths {
  command: string;
  unsetEnvironmentNames: readonly string[];
}

/**
 * The command runs in the shell itself, so that what it changes there can be read afterwards. Its own exit
 * status is that of the whole. A command that ends the shell leaves nothing to read.
 */
export function wrapCommandForStateCapture(request: StateCaptureRequest): string {
  const { command, unsetEnvironmentNames: unset } = request;
  return [
    ...(unset.length > 0 ? [`unset ${unset.join(' ')}`] : []),
    buildEnvironmentCaptureCommand(request.environmentBeforePath),
    '{',
    command,
    '}',
    // A command that has itself traced would otherwise print all that follows, with every variable.
    '{ __devizovev_shell_status=$?; set +x; } 2>/dev/null',
    `printf %s "$__devizovev_shell_status" >| ${quoteForBash(request.commandStatusPath)}`,
    `pwd -P >| ${quoteForBash(request.cwdCapturePath)}`,
    buildEnvironmentCaptureCommand(request.environmentAfterPath),
    'exit $__devizovev_shell_status',
  ].join('\n');
}

/** Secrets, as far as their names tell, and what the application itself is controlled by stay out of files. */
const uncaptured = [
  '__devizovev_*',
  ...['KEY', 'Key', 'key', 'SECRET', 'Secret', 'secret', 'TOKEN', 'Token', 'token'].map(
    (word) => `*${word}*`,
  ),
  'DEVIZOVEV_*',
  'DOVRI_*',
  'VZX_*',
].join('|');

export function buildEnvironmentCaptureCommand(path: string, platform = process.platform): string {
  const names = '"$__devizovev_env_names"';
  // The old bash of macOS needs a temporary file for a here-string, and a sandbox may not let it make one.
  const [before, after] =
    platform === 'darwin' ? [`printf '%s\\n' ${names} | `, ''] : ['', ` <<< ${names}`];
  return [
    '__devizovev_env_names="$(compgen -e)"',
    `${before}while IFS= read -r __devizovev_env_name; do case "$__devizovev_env_name" in ${uncaptured}) ;; ` +
      `*) printf '%s=%s\\0' "$__devizovev_env_name" "\${!__devizovev_env_name}" ;; esac; ` +
      `done${after} >| ${quoteForBash(path)}`,
    'unset __devizovev_env_names __devizovev_env_name',
  ].join('\n');
}

export function parseCapturedEnvironment(text: string): Map<string, string> {
  const records = text.split('\0').filter((record) => record !== '');
  return new Map(
    records.map((record) => {
      const end = record.indexOf('=');
      return [record.slice(0, end), record.slice(end + 1)];
    }),
  );
}

function quoteForBash(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}
