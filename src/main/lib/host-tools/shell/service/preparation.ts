import { formatVzxNetworkPolicyDenial } from '../../sandbox/network/network-policy.ts';
import type {
  PreparedCommand,
  ShellApproval,
  ShellExecutionRequest,
  ShellExecutionResult,
} from '../shell-execution.ts';

const preparationTimeoutMs = 60_000;

/** Returns the function that runs the set-up commands of one approved command. */
export function createPreparationRunner(
  request: ShellExecutionRequest & { executionId: string },
  { isStillAuthorized }: ShellApproval,
  execute: (request: ShellExecutionRequest) => Promise<ShellExecutionResult>,
): PreparedCommand['runPreparation'] {
  const isApproved = (): boolean => isStillAuthorized?.() ?? true;
  let count = 0;
  return async (command, signal) => {
    if (!isApproved()) throw new Error('Shell approval changed during preparation.');
    const result = await execute({
      ...request,
      command,
      signal,
      executionId: `${request.executionId}:prepare:${++count}`,
      dirPath: undefined,
      prepareExecution: undefined,
      executePreparedCommand: undefined,
      onProgress: undefined,
      onOutput: undefined,
      onRawOutput: undefined,
      beforeExecute: async () => ({
        allowed: !request.signal.aborted && isApproved(),
        isStillAuthorized,
      }),
      timeoutMs: preparationTimeoutMs,
      updateSessionCwd: false,
      updateSessionEnvironment: false,
    });
    if (result.blockedNetworkTargets.length > 0) {
      throw new Error(
        formatVzxNetworkPolicyDenial(result.blockedNetworkTargets, result.userDeniedNetworkTargets),
      );
    }
    const isDenied = result.blockedAccessDecision?.decision === 'deny';
    if (result.aborted || result.timedOut || result.accessRequestExpired || isDenied) {
      throw new Error('Shell preparation stopped before business execution.');
    }
    return result;
  };
}
