import { win32 } from 'node:path';
import { toWindowsPath } from '#platform/system/shell-paths.ts';

interface PythonCommand {
  command: string;
  environment?: Readonly<Record<string, string>>;
  managedPythonDirectory?: string;
}

const invocation =
  /(?:^|[;&|()\n])[ \t]*("[^"]*"|'[^']*'|[^\s;&|()"']+)[ \t]+(-m\s+venv|-m\s+pip\s+install|install)(?=\s|$)/gi;
const pythonName = /^python(?:\d+(?:\.\d+)*)?(?:\.exe)?$/;
const pipName = /^pip(?:\d+(?:\.\d+)*)?(?:\.exe)?$/;
const pipInstall =
  /(?:^|[;&|()\n])[^\S\n]*(?:py(?:thon)?[\d.]*(?:\.exe)?\s+-m\s+)?pip[\d.]*(?:\.exe)?\s+install\b/i;
const explicitDestination = /\s(?:--(?:user|target|prefix|root)|-t)(?=[\s=]|$)/;
const virtualEnvironment = /\b(?:virtualenv|activate|pipenv|poetry|uv\s+venv)\b/i;

function inspectAbsolutePythonCommands({ command, managedPythonDirectory }: PythonCommand) {
  const normalize = (text: string): string => win32.normalize(toWindowsPath(text)).toLowerCase();
  const managed = managedPythonDirectory && normalize(managedPythonDirectory).replace(/\\$/, '');
  let installs = false;
  let createsVenv = false;
  for (const [, word = '', verb = ''] of command.matchAll(invocation)) {
    const program = normalize(word.replaceAll(/^["']|["']$/g, ''));
    const { dir, base } = win32.parse(program);
    if (/venv$/i.test(verb)) {
      createsVenv ||= pythonName.test(base);
    } else if (managed && win32.isAbsolute(program)) {
      installs ||= verb.startsWith('-')
        ? pythonName.test(base) && dir === managed
        : pipName.test(base) && dir === win32.join(managed, 'scripts');
    }
  }
  return { installs, createsVenv };
}

/** Returns whether pip must install for the user, so that the managed Python itself stays unchanged. */
export function shouldForceManagedPythonUserInstall(request: PythonCommand): boolean {
  const { command, environment } = request;
  if (environment?.VIRTUAL_ENV || environment?.CONDA_PREFIX) return false;
  const { installs, createsVenv } = inspectAbsolutePythonCommands(request);
  if (createsVenv || !(installs || pipInstall.test(command))) return false;
  return !explicitDestination.test(command) && !virtualEnvironment.test(command);
}
