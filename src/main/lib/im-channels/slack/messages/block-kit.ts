import type { ActionsBlock, Button, SectionBlock } from '@slack/web-api';
import { cutText } from '#shared/cut-text.ts';
import { splitMarkdown } from '../../framework/platform-adapter/split-message-text.ts';
import { toSlackMrkdwn } from './mrkdwn.ts';

/** Slack accepts no more in the text of one section. */
export const SECTION_TEXT_LIMIT = 3000;
/** The buttons that send their text as a message of whoever presses them. */
export const replyActionId = 'reply';
const buttonTextLimit = 75;
const buttonsPerBlock = 25;

export type ReplyBlock = SectionBlock | ActionsBlock;

/**
 * A line such as `[[button: Yes]]` becomes a button. `[[button: Report | https://example.com]]` opens a page, and
 * other text after the bar is what the button sends in place of its label.
 */
const directive = /^[ \t]*\[\[button:([^|\]\n]+)(?:\|([^\]\n]+))?\]\][ \t]*$/gm;

/** Returns the blocks of a reply, or undefined if it has to be sent as plain text. */
export function textToBlockKit(text: string): ReplyBlock[] | undefined {
  if (!text.trim()) return undefined;
  const buttons: Button[] = [];
  const rest = text.replace(directive, (_line, label: string, target?: string) => {
    buttons.push(toButton(label.trim(), target?.trim(), buttons.length));
    return '';
  });
  const blocks = [...toSections(rest), ...toActionBlocks(buttons)];
  return blocks.length > 0 ? blocks : undefined;
}

function toSections(markdown: string): SectionBlock[] {
  if (!markdown.trim()) return [];
  let text: string;
  try {
    text = toSlackMrkdwn(markdown);
  } catch {
    return [];
  }
  return splitMarkdown(text, SECTION_TEXT_LIMIT).map((piece) => ({
    type: 'section',
    text: { type: 'mrkdwn', text: piece },
    // Otherwise Slack folds long sections.
    expand: true,
  }));
}

function toButton(label: string, target: string | undefined, index: number): Button {
  const text = { type: 'plain_text', text: cutText(label, buttonTextLimit), emoji: true } as const;
  const base = { type: 'button', text, action_id: `${replyActionId}:${index}` } as const;
  return /^https?:\/\//.test(target ?? '')
    ? { ...base, action_id: `link:${index}`, url: target }
    : { ...base, value: target ?? label };
}

function toActionBlocks(buttons: Button[]): ActionsBlock[] {
  const blocks: ActionsBlock[] = [];
  for (let index = 0; index < buttons.length; index += buttonsPerBlock) {
    blocks.push({ type: 'actions', elements: buttons.slice(index, index + buttonsPerBlock) });
  }
  return blocks;
}
