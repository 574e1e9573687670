import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { superviseProcess } from '#platform/agent-sdk/tools/shell-command.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { buildShellEnvironment } from '../../../shell/shell-environment.ts';
import type { LaunchResult } from '../../../shell/shell-execution.ts';
import type { AccessDecision, AccessRequest } from '../../access/access-request.ts';
import { spawnWindowsHookHostProgram } from '../../host-programs/windows-hook.ts';
import type { SandboxRequest } from '../../../shell/sandbox-backend.ts';
import { getPathAccess } from '../../../shell/sandbox-policy.ts';
import { AccessResponder } from '../access-responder.ts';
import { findRealFile, readBytes } from '../files.ts';
import type { PathCapability } from '../path-rules.ts';
import { isVzxStartupFailure, readVzxInitializationDiagnostics } from '../startup-diagnostics.ts';
import {
  appendVzxAttemptOutput,
  type AttemptOutput,
  flushVzxAttemptOutput,
} from './attempt-output.ts';
import { readVzxTimeoutMarker, selectVzxBlockedAccess } from './attempt-results.ts';
import type { AccessEvent } from './frames.ts';
import { planLaunch, type WindowsHost } from './launch-plan.ts';
import { toVzxRunnerConfig } from './runner-config.ts';
import { type ProcessRequest, RunnerSession } from './runner-session.ts';

const finalizationTimeoutMs = 10_000;
const inspectedOutputLength = 16_384;

export interface AttemptDeps {
  runner: string;
  launcher: string;
  requestAccess: (request: AccessRequest, execution: SandboxRequest) => Promise<AccessDecision>;
  /** Returns whether the user lets this program run outside the sandbox. */
  isHostProgram: (file: string) => boolean;
  expiryGraceMs?: number;
  log: CategoryLogger;
}

export type AttemptRequest = SandboxRequest & { timeoutMs?: number };

export interface AttemptResult extends LaunchResult {
  /** Holds the end of the standard output, which the caller has already received. */
  outputTail: string;
  blockedAccess?: AccessEvent;
  /** Set if the runner failed before the command started. */
  startupFailure?: { stage: string; reason: string };
}

/** Runs a command once, as the restricted user. */
export async function runAttempt(
  given: AttemptRequest,
  host: WindowsHost,
  capabilities: readonly PathCapability[],
  deps: AttemptDeps,
): Promise<AttemptResult> {
  const { signal, abort } = linkedAbort(given.signal);
  const request = { ...given, signal };
  const plan = planLaunch(request, host, capabilities);
  const inState = (name: string): string => path.join(request.stateDirectory, name);
  const files = {
    commandStatusPath: inState('status'),
    timeoutMarkerPath: inState('timeout.json'),
  };
  const script = inState('command.sh');
  await writeFile(script, plan.script);

  const responder = new AccessResponder({
    ...plan,
    execution: request,
    requestAccess: (asked) => deps.requestAccess(asked, request),
  });
  const session = new RunnerSession({
    responder,
    startHostProgram: (frame) => startHostProgram(frame, request, deps),
    expiryGraceMs: deps.expiryGraceMs ?? 5000,
    log: deps.log,
  });
  const { cwd, env } = plan;
  const readPaths = responder.admitImage(host.bash)?.executionReadPaths;
  const config = toVzxRunnerConfig(
    { ...request, ...files, cwd, env, finalizationTimeoutMs },
    plan.policy,
    readPaths,
  );
  const program = {
    file: deps.runner,
    args: ['run', '--', host.bash, '--noprofile', '--norc', script],
    env: plan.runnerEnv,
  };
  const output: AttemptOutput = {
    stdout: '',
    stderr: '',
    pendingClixml: { stdout: '', stderr: '' },
    onOutput: request.onOutput,
  };
  const tails = { stdout: '', stderr: '' };
  const onOutput: AttemptRequest['onOutput'] = (text, stream = 'stdout') => {
    tails[stream] = (tails[stream] + text).slice(-inspectedOutputLength);
    appendVzxAttemptOutput(output, text, stream);
  };
  // Ending the attempt withdraws its open questions and stops its host programs.
  const exit = await session.run(program, config, { ...request, onOutput }).finally(() => abort());
  flushVzxAttemptOutput(output);

  const startupFailure = isVzxStartupFailure(session.startupFailure)
    ? session.startupFailure
    : undefined;
  if (startupFailure) {
    const diagnostics = await readVzxInitializationDiagnostics(plan.tracePath);
    deps.log.warn('Failed to start the sandbox runner', { ...startupFailure, diagnostics });
  }
  return {
    ...exit,
    ...readOutcome(files, exit.exitCode),
    startupFailure,
    outputTail: tails.stdout,
    accessRequestExpired: session.expiredRequest !== undefined,
    blockedAccess: selectVzxBlockedAccess(
      session.events,
      tails.stdout + tails.stderr,
      responder.requestedIds,
    ),
  };
}

/** A command that has ended keeps its own status, even if the clean-up after it ran out of time. */
function readOutcome(
  files: { commandStatusPath: string; timeoutMarkerPath: string },
  runnerCode: number | null,
) {
  const marker = readVzxTimeoutMarker(files.timeoutMarkerPath);
  if (marker?.phase === 'command') return { exitCode: null, timedOut: true };
  const status = readBytes(files.commandStatusPath, 0, 8).toString();
  const written = runnerCode !== null && /^\d{1,3}$/.test(status) ? Number(status) : runnerCode;
  return { exitCode: marker?.commandExitCode ?? written };
}

function startHostProgram(
  frame: ProcessRequest,
  request: SandboxRequest,
  deps: AttemptDeps,
): Promise<object> | undefined {
  const target = findRealFile(frame.imagePath);
  if (
    !target ||
    request.isForOthers ||
    !deps.isHostProgram(target) ||
    getPathAccess(request.policy, target) === 'readwrite'
  )
    return undefined;
  const options = { cwd: request.workspace, env: buildShellEnvironment(), windowsHide: true };
  const { child, started } = spawnWindowsHookHostProgram(target, frame, options, deps.launcher);
  child.stdin?.end();
  // A launcher that cannot start is reported through `started`.
  superviseProcess(child, request).catch(() => {});
  return started;
}
