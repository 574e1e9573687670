import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ShellExecutionEnvironment } from './execution-environment.ts';

export interface ShellApproval {
  allowed: boolean;
  /** Returns whether the approval that admitted the command still holds. */
  isStillAuthorized?: () => boolean;
}

/** Describes one command that the shell execution service is asked to run. */
export interface ShellExecutionRequest extends Omit<ShellRequest, 'onOutput'> {
  /** Defaults to a random id. */
  executionId?: string;
  /** The environment that the turn began with. Defaults to "local". */
  environment?: ShellExecutionEnvironment;
  /** True if somebody else than the owner can learn what the command prints. */
  isForOthers?: boolean;
  /** The directory that the tool call names. */
  dirPath?: string;
  managedPythonDirectory?: string;
  timeoutMs?: number;
  /** Both default to true, except for a background command. */
  updateSessionCwd?: boolean;
  updateSessionEnvironment?: boolean;
  prepareExecution?: () => Promise<void>;
  /** Decides, just before the launch, whether the command may run. */
  beforeExecute?: (state: { cwd: string; signal: AbortSignal }) => Promise<ShellApproval>;
  /** Replaces the launch, for example to run set-up commands first. */
  executePreparedCommand?: (prepared: PreparedCommand) => Promise<LaunchResult>;
  /** Receives the output. Without it, the end of the output is returned as `stdout` and `stderr`. */
  onOutput?: ShellRequest['onOutput'];
  /** Called whenever the command has produced more output. */
  onProgress?: (progress: { outputBytes: number }) => void;
}

export interface PreparedCommand {
  launch: () => Promise<LaunchResult>;
  /** Runs a set-up command. Throws if it was stopped or denied access. */
  runPreparation: (command: string, signal: AbortSignal) => Promise<ShellExecutionResult>;
}

/** Holds a wrapped command and everything that a sandbox needs to confine it. */
export interface LaunchRequest extends ShellRequest, Pick<ShellExecutionRequest, 'isForOthers'> {
  subChatId: string;
  executionId: string;
  environment: ShellExecutionEnvironment;
  /** The command as the agent wrote it, without the wrapper. */
  agentCommand: string;
  /** The task's folder. `cwd` follows the agent's `cd`, so it must never decide what is writable. */
  workspace: string;
  dirPath?: string;
  /** The wrapper writes the shell's state here, so a sandbox must mount it writable. */
  stateDirectory: string;
  managedPackageCacheRoot?: string;
  managedRuntimeRoot?: string;
  isStillAuthorized?: () => boolean;
  /** The variables with which `env` tells command-line tools for which model and conversation they run. */
  attribution?: Readonly<Record<string, string>>;
  /** The port of the command's relay, if it has one. A sandbox must let the command reach it by name. */
  relayPort?: number;
}

export interface ShellExecutionResult {
  exitCode: number | null;
  signal?: NodeJS.Signals;
  stdout: string;
  stderr: string;
  aborted: boolean;
  timedOut: boolean;
  accessRequestExpired: boolean;
  blockedAccessDecision?: { decision: string };
  blockedNetworkTargets: string[];
  userDeniedNetworkTargets: string[];
}

/** Lets one running command reach tools of the application. */
export interface CommandRelay {
  /** The loopback port of the host MCP gateway. */
  port: number;
  /** Adds the relay's variables to those of the command. */
  extend: (variables: Record<string, string>) => Record<string, string>;
  /** Call this when the command has ended. */
  close: Dispose;
}

/** Returns undefined if there is nothing that the command could reach. */
export type OpenCommandRelay = (
  command: Pick<
    LaunchRequest,
    | 'subChatId'
    | 'executionId'
    | 'environment'
    | 'workspace'
    | 'agentCommand'
    | 'description'
    | 'signal'
    | 'suspendTimeLimit'
  >,
) => Promise<CommandRelay | undefined>;

/** Returns the variables that attribute a command's tools to its turn, or undefined if it starts no such tool. */
export type AttributeCommand = (
  command: Pick<LaunchRequest, 'subChatId' | 'agentCommand'>,
) => Promise<Readonly<Record<string, string>> | undefined>;

/** A launcher reports the exit code and whichever other fields it knows. */
export type LaunchResult = Pick<ShellExecutionResult, 'exitCode'> & Partial<ShellExecutionResult>;
export type ShellLauncher = (request: LaunchRequest) => Promise<LaunchResult>;

/** Shells use this exit code for a command that was found but could not be run. */
export const cannotRunExitCode = 126;

export function toExecutionResult(result: LaunchResult): ShellExecutionResult {
  return {
    stdout: '',
    stderr: '',
    aborted: false,
    timedOut: false,
    accessRequestExpired: false,
    blockedNetworkTargets: [],
    userDeniedNetworkTargets: [],
    ...result,
  };
}
