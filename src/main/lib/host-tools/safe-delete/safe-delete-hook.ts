import type { HookCallbackMatcher } from '#platform/agent-sdk/hooks.ts';
import { isRecord } from '#shared/json.ts';
import { deletesFiles } from './delete-commands.ts';

const reason =
  'SAFE_DELETE_REQUIRED: File deletion protection is enabled. Call host_safe_delete with explicit target ' +
  'paths to move files to the system Trash or Recycle Bin.';

/** Creates the hook that blocks shell deletions and points the agent to the safe delete tool. */
export function createHostSafeDeleteHook(isProtected: () => boolean): HookCallbackMatcher {
  return {
    matcher: 'Bash',
    hooks: [
      async ({ tool_input: input }) => {
        const command = isRecord(input) && typeof input.command === 'string' ? input.command : '';
        return isProtected() && deletesFiles(command) ? { decision: 'block', reason } : {};
      },
    ],
  };
}
