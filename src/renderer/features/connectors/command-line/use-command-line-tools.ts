import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { CommandLineTool } from '#shared/cli-connectors/command-line-tool.ts';
import { errorMessage } from '#shared/errors.ts';

const none: readonly CommandLineTool[] = [];

/** Returns the command-line tools that the user has or can install. */
export function useCommandLineTools(): readonly CommandLineTool[] {
  const { cliConnectors } = useRpc();
  const queryClient = useQueryClient();
  useSubscription(cliConnectors.onChanged, undefined, {
    onData: () => void queryClient.invalidateQueries(cliConnectors.list.queryFilter()),
  });
  return useQuery(cliConnectors.list.queryOptions()).data ?? none;
}

/** Returns whether the agent has the tool, or would have it if it worked. */
export function isInstalled({ status }: CommandLineTool): boolean {
  return status !== 'not-installed' && status !== 'unsupported';
}

/** Returns the mutation that changes a tool. The caller shows a failure. */
export function useToolAction() {
  const { cliConnectors } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    ...cliConnectors.run.mutationOptions(),
    meta: { showsFailure: true },
    onSettled: () => queryClient.invalidateQueries(cliConnectors.list.queryFilter()),
  });
}

/** Most tools say in the user's language why they fail. */
export function toolFailureText(error: unknown): string {
  return readFailureCode(error) === undefined ? errorMessage(error) : connectorFailureText(error);
}
