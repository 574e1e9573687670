import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { MentionHook } from '#main/lib/chat-sessions/environment/turn-prepare.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import { buildHostCliMentionHint } from '#main/lib/extensions/skill-references/invocation-hints.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ToolMention } from './tool-owner.ts';
import { listToolMentions } from './tools.ts';

/** Tells the agent how to use the command-line tools that a message mentions. */
export function startToolMentions(): Dispose {
  const { extensions, sessions } = getChatSessions();
  const hintAtTools: MentionHook = async ({ subChatId, parts, policy }) => {
    // An agent that only plans runs no tools.
    if (sessions.getRunningTurn(subChatId)?.mode === 'plan') return {};
    const hints = await buildToolHints(parts, policy, listToolMentions);
    return hints.length > 0 ? { reminderText: neutralizeHostTags(hints.join('\n')) } : {};
  };
  return extensions.mentionHooks.register(hintAtTools);
}

/** Returns a text for each tool that the message mentions. MCP servers, which are mentioned in the same way, get none. */
export async function buildToolHints(
  parts: readonly UserMessagePart[],
  policy: Pick<
    TurnPolicy,
    'requester' | 'allowedTools' | 'disallowedTools' | 'executionEnvironment'
  >,
  listTools: () => Promise<readonly ToolMention[]>,
): Promise<string[]> {
  const texts = parts.map((part) => (part.type === 'text' && !part.literal ? part.text : ''));
  const ids = findMentionTokens(texts.join('\n'))
    .filter(({ kind }) => kind === 'mcp-server')
    .map(({ body }) => body.split(':', 1)[0]);
  if (ids.length === 0) return [];
  const mentioned = (await listTools()).filter(({ id }) => ids.includes(id));
  return Promise.all(
    mentioned.map(async ({ name, commands, listSkillNames }) => {
      if (commands.length === 0 || !hasShell(policy)) return buildHostCliMentionHint(name);
      // The shell of the virtual machine does not know the commands, and the skills say what to do there.
      const execution = policy.executionEnvironment === 'vm' ? 'skill-defined' : 'shell';
      const skillNames = await listSkillNames();
      return buildHostCliMentionHint(name, { execution, commands, skillNames });
    }),
  );
}

const shellNames = ['*', 'Bash', 'Shell'];

function hasShell({
  requester,
  allowedTools = shellNames,
  disallowedTools,
}: Pick<TurnPolicy, 'requester' | 'allowedTools' | 'disallowedTools'>): boolean {
  const isShell = (tool: string): boolean => shellNames.includes(tool.trim());
  return (
    notGuests.includes(requester) && allowedTools.some(isShell) && !disallowedTools.some(isShell)
  );
}
