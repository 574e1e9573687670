import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { buildVzxCliSafePath } from '#main/lib/host-tools/sandbox/cli-relay/command-path.ts';
import { sandboxConversations } from '#main/lib/host-tools/sandbox/conversations.ts';
import {
  getTurnAttribution,
  projectManagedCliEnvironment,
} from '../attribution/turn-attribution.ts';
import { resolveCwd } from './working-directory.ts';

/** Returns the directory of the shell that makes the call. Of a sandboxed shell, only the task's folders are admitted. */
export function findWorkingDirectory({
  cwd,
  subChatId,
  vzxCliRelay: relay,
}: HostToolCall): Promise<string> {
  const roots =
    relay?.executionEnv === 'vzx'
      ? sandboxConversations.readFolders(subChatId, cwd).writableRoots
      : undefined;
  return resolveCwd(relay?.workingDirectory ?? cwd, roots);
}

/**
 * Returns the user's variables, the proxy, and for which model and conversation the tool runs. The application's own
 * variables and secrets are left out.
 */
export async function createCliEnvironment({
  subChatId,
}: Pick<HostToolCall, 'subChatId'>): Promise<Record<string, string>> {
  const [environment, attribution] = await Promise.all([
    buildEngineProcessEnv(),
    getTurnAttribution().getVariables(subChatId),
  ]);
  // A tool that calls another one must find the program itself, not the agent's way to it.
  const PATH = buildVzxCliSafePath('', environment.PATH);
  return projectManagedCliEnvironment({ ...environment, PATH }, attribution);
}
