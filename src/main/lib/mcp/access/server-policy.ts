import { isDeepStrictEqual } from 'node:util';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { connectorsClientConfigAdapter } from '#main/lib/remote-config/client-config/adapters/connectors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ConnectorExecutionPolicy } from './execution-policy.ts';
import { createBuiltinPolicyChangeBroadcast } from './policy-changes.ts';

const noBuiltinPolicy = { items: [] };

/** Applies the connector policies of the client configuration, now and after each change. */
export function followServerConnectorPolicy(
  executionPolicy: Pick<ConnectorExecutionPolicy, 'setServerPolicy'>,
): Dispose {
  const announce = createBuiltinPolicyChangeBroadcast({
    windows: () => getShell().windows.all(),
    log: createCategoryLogger('Mcp'),
  });
  let held = connectorsClientConfigAdapter.get();
  if (held.accessPolicy) executionPolicy.setServerPolicy(held.accessPolicy);
  return connectorsClientConfigAdapter.onChange((next) => {
    const { accessPolicy, builtinPolicy: previous = noBuiltinPolicy } = held;
    const { builtinPolicy: current = noBuiltinPolicy } = next;
    held = next;
    if (!isDeepStrictEqual(next.accessPolicy, accessPolicy))
      executionPolicy.setServerPolicy(next.accessPolicy);
    if (!isDeepStrictEqual(current, previous)) announce({ previous, current });
  });
}
