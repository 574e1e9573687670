import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { PermissionPresentation } from '../../framework/plugins/reply-records.ts';
import { cardLocales, type CardText, translateCard } from './card-texts.ts';

type PermissionResult = PermissionAction | 'expired';

/** The value of a button, which the platform returns when somebody presses it. */
export interface PermissionButtonValue {
  outTrackId: string;
  action: PermissionAction;
}

const buttonTypes = { primary: 'primary', danger: 'danger', default: 'default' };

export type PermissionQuestion = Pick<PermissionPresentation, 'title' | 'subject' | 'notes'>;

/** A repeated send shows the first card again, so its buttons carry the id of the request. */
export function buildPermissionCard({
  actions,
  requestId: outTrackId,
  ...question
}: PermissionPresentation): Record<string, unknown> {
  const columns = actions.map(({ id: action, label, style }) => {
    const value: PermissionButtonValue = { outTrackId, action };
    const button = {
      tag: 'button',
      text: plainText(label),
      type: buttonTypes[style],
      behaviors: [{ type: 'callback', value }],
    };
    return { tag: 'column', width: 'auto', elements: [button] };
  });
  return createCard(question, 'orange', [{ tag: 'column_set', columns }]);
}

/** Shows how the question was settled. Nobody can press anything on it any more. */
export function buildSettledPermissionCard(
  question: PermissionQuestion,
  result: PermissionResult,
): Record<string, unknown> {
  const text: CardText = translateCard((t) => t(`channels.card.settled.${result}`));
  return createCard(question, result === 'allow' ? 'green' : 'grey', [
    { tag: 'markdown', ...text },
  ]);
}

/** The texts are plain, so that a command can't disguise itself by formatting. */
function createCard(
  { title, subject, notes }: PermissionQuestion,
  template: string,
  elements: unknown[],
): Record<string, unknown> {
  const texts = [notes, subject].filter(Boolean);
  return {
    schema: '2.0',
    config: { update_multi: true, locales: cardLocales },
    header: { title: plainText(title), template },
    body: {
      elements: [...texts.map((text) => ({ tag: 'div', text: plainText(text) })), ...elements],
    },
  };
}

function plainText(content: string): { tag: 'plain_text'; content: string } {
  return { tag: 'plain_text', content };
}
