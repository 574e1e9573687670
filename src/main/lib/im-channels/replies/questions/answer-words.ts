import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';

const words: Readonly<Record<PermissionAction, readonly string[]>> = {
  allow: [
    'allow',
    'yes',
    'y',
    'ok',
    'okay',
    'approve',
    'go ahead',
    '是',
    '是的',
    '允许',
    '同意',
    '好',
    '好的',
    '可以',
    '👍',
  ],
  deny: [
    'deny',
    'no',
    'n',
    'refuse',
    'reject',
    '否',
    '不',
    '拒绝',
    '不允许',
    '不同意',
    '不行',
    '不可以',
    '👎',
  ],
  stop: ['stop', '/stop', 'cancel', 'abort', '停止', '停', '取消', '终止'],
};
const maxComparedLength = 300;
const continueWords = ['continue', 'go on', 'keep going', 'carry on', '继续', '接着做'];

/** Returns the decision if the text is nothing but one. "Yes, but …" is none. */
export function readDecision(text: string): PermissionAction | undefined {
  const word = normalize(text);
  const actions: PermissionAction[] = ['allow', 'deny', 'stop'];
  return actions.find((action) => words[action].includes(word));
}

export function readBudgetChoice(text: string): 'continue' | 'abort' | undefined {
  if (continueWords.includes(normalize(text))) return 'continue';
  const decision = readDecision(text);
  return decision && (decision === 'allow' ? 'continue' : 'abort');
}

/** Returns whether a number chooses the option in that place. Among "10", "5" and "2 copies", a "2" means two. */
export function areNumbered(options: InteractionQuestion['options']): boolean {
  return options.every(({ label }, index) => {
    const number = Number.parseInt(label, 10);
    return !(number >= 1 && number <= options.length) || number === index + 1;
  });
}

/** Returns the labels of the options that the text names by number or label, or else the text itself. */
export function readChoices(
  { options, multiSelect }: Pick<InteractionQuestion, 'options' | 'multiSelect'>,
  text: string,
): string | string[] {
  const answer = text.trim();
  const entries = multiSelect ? answer.split(/[,，、;；\s]+/).filter(Boolean) : [answer];
  const isNumbered = areNumbered(options);
  const find = (entry: string): string | undefined => {
    const isNumber = isNumbered && /^\d+[.)]?$/.test(entry);
    const option = isNumber ? options[Number.parseInt(entry, 10) - 1] : undefined;
    return (option ?? options.find(({ label }) => normalize(label) === normalize(entry)))?.label;
  };
  const labels = entries.map(find);
  if (labels.includes(undefined)) return multiSelect ? [find(answer) ?? answer] : answer;
  return multiSelect ? [...new Set(labels as string[])] : labels[0]!;
}

/** Ignores mentions at the beginning, case and punctuation at the end. */
function normalize(text: string): string {
  return text
    .trim()
    .slice(0, maxComparedLength)
    .replace(/^(?:@\S+\s+)+/, '')
    .replace(/(?<![\s.!。！~])[\s.!。！~]+$/, '')
    .toLowerCase();
}
