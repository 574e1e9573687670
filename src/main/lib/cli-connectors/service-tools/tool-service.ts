import type { CliRun, CliRunOptions } from '../road/run-cli.ts';
import type { CliInvocation } from '../road/transports.ts';
import type { SignInStep } from './sign-in.ts';

/** Runs the tool with the data of one identity. Ends it when the identity leaves or switches the tool off. */
export type RunTool = (
  args: readonly string[],
  options?: Partial<CliRunOptions> & { inTerminal?: boolean },
) => Promise<CliRun>;

/** `run` ends when the sign-in is cancelled. */
export type RunToolSignIn = (
  run: RunTool,
  present: (step: SignInStep) => void,
  signal: AbortSignal,
) => Promise<void>;

/** What differs between the tools. */
export interface ToolService {
  /** Begins the tool's own variables. Those of the user, which may name another account, do not reach it. */
  variablePrefix: string;
  /** Returns the variables that lead the tool to the identity's data. */
  getVariables: (directory: string) => Record<string, string>;
  /** Returns the signed-in account, or undefined. The account may have no name. */
  readAccount: (run: RunTool) => Promise<{ name?: string } | undefined>;
  /** Signs the user in, and presents each step. */
  signIn: RunToolSignIn;
  /** Forgets the account on this computer. Nothing of the tool runs at that time. */
  signOut: (directory: string) => Promise<void>;
  /** Deletes what the tool keeps of the account outside the directory. Called before the tool is removed. */
  forgetAccount?: (run: RunTool) => Promise<void>;
  /**
   * Runs what the agent has typed. Throws an error for the agent if it may not run that. `startSignIn` goes on in the
   * background, and returns what the user has to do.
   */
  execute: (
    run: RunTool,
    invocation: CliInvocation,
    startSignIn: (signIn: RunToolSignIn) => Promise<SignInStep | undefined>,
  ) => Promise<CliRun>;
}
