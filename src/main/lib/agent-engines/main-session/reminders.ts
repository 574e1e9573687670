import { asReminder } from '#platform/agent-sdk/reminder.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';

const reminderBlock = /^<system-reminder>\n([^]*)\n<\/system-reminder>$/;

/** Returns the message with the reminders in front of it, merged into one block. */
export function addSystemRemindersToUserMessage(
  message: PromptMessage,
  reminders: readonly string[],
): PromptMessage {
  if (reminders.length === 0) return message;
  const { content } = message.message;
  const blocks = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
  const [first, ...rest] = blocks;
  const earlier = first?.type === 'text' ? reminderBlock.exec(first.text)?.[1] : undefined;
  const text = asReminder([...(earlier ? [earlier] : []), ...reminders].join('\n\n'));
  return {
    ...message,
    message: { role: 'user', content: [{ type: 'text', text }, ...(earlier ? rest : blocks)] },
  };
}

/** Describes the user's environment. It omits the time, which each message brings along. */
export function describeUserEnvironment(language: string): string {
  return `User environment — UI language: ${language}. OS: ${process.platform}.`;
}

/** Says where a sandboxed shell finds the host's directories. */
export interface SandboxPaths {
  /** Returns undefined for a directory that the sandbox does not mount. */
  findMount: (directory: string) => string | undefined;
  /** A directory that the agent can only read. */
  readOnlyDirectory?: string;
}

/** Lists the directories that the agent may work in. */
export function buildDirectoryAccessReminder(
  workingDirectory: string,
  additionalDirectories: readonly string[],
  sandbox?: SandboxPaths,
): string {
  const readOnly = sandbox?.readOnlyDirectory;
  const describe = (directory: string): string => {
    const mount = sandbox?.findMount(directory);
    return `- ${directory}${mount ? ` -> mounted in sandbox as ${mount}` : ''}`;
  };
  const additional = additionalDirectories.filter((it) => it !== readOnly).map(describe);
  return [
    `Primary working directory:\n${describe(workingDirectory)}`,
    additional.length > 0 &&
      `Additional authorized directories (access only; they do not change the default location for new deliverables):\n${additional.join('\n')}`,
    readOnly &&
      `Read-only resource directory: host ${readOnly} -> sandbox ${sandbox.findMount(readOnly)}`,
    additional.length === 0 && 'No additional directories are connected.',
  ]
    .filter(Boolean)
    .join('\n\n');
}
