import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { sandboxFileAccess } from '#main/lib/chat-sessions/environment/artifact-navigation.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { buildVzxCliSafePath } from '#main/lib/host-tools/sandbox/cli-relay/command-path.ts';
import { sandboxConversations } from '#main/lib/host-tools/sandbox/conversations.ts';
import { waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { CodedError } from '#shared/errors.ts';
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

/** Returns whether the conversation's sandboxed commands may read the file. The user may have to be asked. */
export async function mayReadFile(
  { chatId, subChatId, cwd, signal }: HostToolCall,
  filePath: string,
): Promise<boolean> {
  const toolUseId = randomUUID();
  const request = { executionEnv: 'vzx', operation: 'read', assertCurrent: () => {} } as const;
  return sandboxFileAccess.isAllowed({
    ...request,
    chatId,
    subChatId,
    cwd,
    filePath,
    toolUseId,
    signal,
  });
}

/**
 * Throws if the arguments name a file that the sandboxed command which calls the tool could not read itself. The tool runs
 * outside, where a link that the agent has made would lead to it.
 */
export async function authorizeNamedFiles(
  args: readonly string[],
  directory: string,
  call: HostToolCall,
  mayRead = mayReadFile,
): Promise<void> {
  if ((call.vzxCliRelay ?? call.visibility).executionEnv !== 'vzx') return;
  const files = new Set<string>();
  for (const name of args.flatMap(listFileNames)) {
    const file = await resolveJudgedPath(name, directory).catch(() => undefined);
    if (file !== undefined && existsSync(file)) files.add(file);
  }
  for (const file of files) {
    if (await waitUntimed(call.vzxCliRelay ?? {}, () => mayRead(call, file))) continue;
    throw new CodedError('FILE_ACCESS_DENIED', { message: `The sandbox protects ${file}` });
  }
}

/** Returns what can be a path in "a.pdf", "--file=a.pdf", "file=@a.pdf" and '{"file":"a.pdf"}'. */
function listFileNames(arg: string): string[] {
  const quoted = Array.from(arg.matchAll(/"([^"]+)"/g), ([, text = '']) => text);
  return [arg, arg.slice(arg.indexOf('=') + 1), ...quoted]
    .map((name) => name.replace(/^@/, ''))
    .filter((name) => name !== '' && name.length < 4096 && !name.includes('\0'));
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
