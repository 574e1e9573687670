import { t } from '#main/lib/desktop/language.ts';
import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';
import { areNumbered } from './answer-words.ts';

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

/** Matches where Markdown begins to hide something: the address of a link, or a tag. */
const hidingMark = /\](?=[([:])|<(?=[a-z/!?])/gi;

/**
 * Returns a question of the agent with its options. The hint stands between them, because chat apps would go on counting a
 * list at the end of the question, and the user would choose another option than they mean.
 */
export function formatQuestion({ question, options, multiSelect }: InteractionQuestion): string {
  const isNumbered = areNumbered(options);
  const lines = options.map(({ label, description }, index) => {
    const text = `${label}${description ? ` (${description})` : ''}`.replaceAll(/\s+/g, ' ');
    return `${isNumbered ? `${index + 1}.` : '-'} ${text}`;
  });
  const choice = multiSelect ? 'chooseSeveral' : 'chooseOne';
  const hint = isNumbered && options.length > 0 ? choice : 'answer';
  return [question, t(`channels.question.${hint}`), lines.join('\n')]
    .filter(Boolean)
    .join('\n\n')
    .replaceAll(hidingMark, '$& ');
}
