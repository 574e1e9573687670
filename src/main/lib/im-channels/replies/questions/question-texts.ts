import { t } from '#main/lib/desktop/language.ts';
import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';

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
