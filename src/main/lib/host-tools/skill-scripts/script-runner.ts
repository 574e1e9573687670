import path from 'node:path';
import type { RunProgram, RunResult } from '#main/lib/system/run-program.ts';
import { getVmSessionId } from '../vm/vm-paths.ts';
import { prepare, type PreparedScript, type ScriptInput } from './prepare-script.ts';

type Environment = Record<string, string | undefined>;

interface Interpreter {
  executable: string;
  /** These come before the script's path. */
  args: string[];
}

interface VirtualMachine {
  isHealthy: () => boolean;
  /** Mounts a directory of the host and returns its path in the machine. */
  ensureVmMounts: (directory: string, signal: AbortSignal) => Promise<string | undefined>;
  runProgram: (sessionId: string) => RunProgram;
}

export interface ScriptRunnerDeps {
  skillsRoot: string;
  host: { platform: NodeJS.Platform; env: Environment; runProgram: RunProgram };
  /** Returns the variables with which this very script proves its caller. Throws if it is not trusted. */
  sign: (script: PreparedScript, signal: AbortSignal) => Promise<Record<string, unknown>>;
  /** If given, the script runs there instead of on the host. */
  vm?: VirtualMachine;
}

const timeout = 5 * 60_000;
const posixInterpreters: Partial<Record<string, Interpreter>> = {
  '.sh': { executable: '/bin/bash', args: ['--noprofile', '--norc'] },
  '.py': { executable: '/usr/bin/python3', args: [] },
};

/** Runs a skill's script with its signing variables. Nothing runs unless every check passes. */
export async function runSkillScript(
  input: ScriptInput,
  signal: AbortSignal,
  { skillsRoot, host, sign, vm }: ScriptRunnerDeps,
): Promise<RunResult> {
  const script = await prepare(skillsRoot, input);
  const { executable, args } = interpreter(script.file, vm !== undefined, host);
  const env = environment(vm ? {} : host.env, await sign(script, signal));
  const placed =
    vm && (await vmSignedScriptProvider(vm).prepare(script.cwd, script.input.script, signal));
  // Signing and mounting take long enough for the agent to replace the script.
  if ((await prepare(skillsRoot, script.input)).fingerprint !== script.fingerprint) {
    throw new Error('The script has changed since it was signed');
  }
  const { cwd, file } = placed ?? script;
  const run = placed ? vm.runProgram(placed.sessionId) : host.runProgram;
  return run(executable, [...args, file, ...script.input.args], { cwd, env, signal, timeout });
}

function interpreter(
  file: string,
  inVm: boolean,
  { platform, env }: ScriptRunnerDeps['host'],
): Interpreter {
  const extension = path.extname(file);
  const posix = posixInterpreters[extension];
  if (posix && (inVm || platform === 'darwin' || platform === 'linux')) return posix;
  if (inVm) throw new Error('Unsupported VM script runtime');
  if (platform !== 'win32' || extension !== '.ps1')
    throw new Error('Unsupported script runtime on this platform');
  const { SystemRoot: root = '' } = env;
  if (!path.win32.isAbsolute(root)) throw new Error('Windows runtime unavailable');
  return {
    executable: path.win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-File'],
  };
}

function vmSignedScriptProvider(vm: VirtualMachine) {
  return {
    async prepare(skillDirectory: string, relativeScript: string, signal: AbortSignal) {
      const assertWanted = (): void => {
        if (signal.aborted) throw new Error('Script execution cancelled');
      };
      if (!vm.isHealthy()) throw new Error('VM is unavailable');
      assertWanted();
      const cwd = await vm.ensureVmMounts(skillDirectory, signal).finally(assertWanted);
      if (!cwd) throw new Error('Skill VM mount failed');
      return {
        cwd,
        file: path.posix.join(cwd, relativeScript),
        sessionId: getVmSessionId(skillDirectory),
      };
    },
  };
}

/** Adds exactly three signing variables, in place of any that differ from them only in case. */
function environment(base: Environment, signing: Record<string, unknown>): Environment {
  const given = Object.keys(signing);
  const prefix = /^[A-Z][A-Z\d_]*_CLIENT_/.exec(given[0] ?? '')?.[0];
  const proof = given.includes(`${prefix}SIGNATURE`) ? 'SIGNATURE' : 'TOKEN';
  const names = ['CALLER', 'TIMESTAMP', proof].map((name) => `${prefix}${name}`);
  const isUsable = (value: unknown) =>
    typeof value === 'string' && /^[^\r\n\0]{1,8192}$/.test(value);
  if (!prefix || given.length !== 3 || !names.every((name) => isUsable(signing[name]))) {
    throw new Error('Invalid signing environment');
  }
  const kept = Object.entries(base).filter(([name]) => !names.includes(name.toUpperCase()));
  return { ...Object.fromEntries(kept), ...(signing as Environment) };
}
