import { t } from '#main/lib/desktop/language.ts';
import { redactKnownTokens } from '#main/lib/permissions/command-intent/command-secrets.ts';
import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';
import { hideHomeDirectories } from '../tool-progress.ts';

const requestDirectoryTool = /(?:^|_)request_directory$/;

/** Says in a line what a tool wants to do. Only known tokens are left out of a command, because the user decides on it. */
export function formatCommandIntent(
  toolName: string,
  toolInput: Readonly<Record<string, unknown>>,
): string {
  const read = (field: string): string =>
    typeof toolInput[field] === 'string' ? hideHomeDirectories(toolInput[field]) : '';
  if (toolName === 'Bash' || toolName === 'Shell') {
    return redactKnownTokens(read('command')) || toolName;
  }
  if (['Edit', 'Write', 'StrReplace'].includes(toolName)) {
    return `${toolName}: ${read('file_path') || t('channels.permission.unknownFile')}`;
  }
  const path = read('path');
  if (toolName === 'SandboxFileAccess' && toolInput.mode === 'sandbox_directory_access') {
    return path
      ? t('channels.permission.requestDirectoryPath', { path })
      : t('channels.permission.requestDirectory');
  }
  if (requestDirectoryTool.test(toolName)) {
    return path
      ? t('channels.permission.requestFolderPath', { path })
      : t('channels.permission.requestFolder');
  }
  return toolName;
}

/** Asks whether a turn with many tool calls may go on. `assessment` says where it stands. */
export function formatToolBudgetPrompt(
  count: number,
  threshold: number,
  recentTools: readonly string[] = [],
  assessment = '',
): string {
  const paragraphs = [
    t('channels.permission.budgetTitle'),
    t('channels.permission.budgetCount', { count, threshold }),
    recentTools.length > 0
      ? t('channels.permission.budgetRecent', { tools: recentTools.join(', ') })
      : '',
    assessment,
    t('channels.permission.budgetReplyOptions'),
  ];
  return paragraphs.filter(Boolean).join('\n\n');
}

/** Returns a question of the agent with numbered options. */
export function formatQuestion({ question, options, multiSelect }: InteractionQuestion): string {
  const lines = options.map(
    ({ label, description }, index) =>
      `${index + 1}. ${label}${description ? ` (${description})` : ''}`,
  );
  const hint = multiSelect ? 'chooseSeveral' : options.length > 0 ? 'chooseOne' : 'answer';
  return [question, lines.join('\n'), t(`channels.question.${hint}`)].filter(Boolean).join('\n\n');
}
