import type { ActionsBlock, Button, ContextBlock, KnownBlock, SectionBlock } from '@slack/web-api';
import { cutText } from '#shared/cut-text.ts';
import { splitMarkdown } from '../../framework/platform-adapter/split-message-text.ts';
import { codeBlock, escapeSlackText, toSlackMrkdwn } from './mrkdwn.ts';

/** Slack accepts no more in the text of one section. */
export const SECTION_TEXT_LIMIT = 3000;
/** The buttons that send their label as a message of whoever presses them. */
export const replyActionId = 'reply';
const buttonTextLimit = 75;
const buttonsPerBlock = 25;

export type ReplyBlock = SectionBlock | ActionsBlock;

/** Who has chosen which suggested reply of a message, by channel and message. */
export type ChosenReplies = Map<string, { userId: string; label: string }>;

export function toMessageKey(channel: string, ts: string): string {
  return `${channel}:${ts}`;
}

/**
 * A line such as `[[button: Yes]]` becomes a button. `[[button: Report | https://example.com]]` opens a page. Any other
 * text after the bar is ignored: people must see what they send.
 */
const directive = /^[ \t]*\[\[button:((?:(?![|\]]).)+)(?:\|((?:(?!\]).)+))?\]\][ \t]*$/;
/** In a block of code, which can be a command that waits for approval, no line is a directive. */
const codeOrDirective = new RegExp(`${codeBlock.source}|${directive.source}`, 'gm');

/** Returns the blocks of a reply, or undefined if it has to be sent as plain text. */
export function textToBlockKit(text: string): ReplyBlock[] | undefined {
  if (!text.trim()) return undefined;
  const buttons: Button[] = [];
  const rest = text.replace(codeOrDirective, (written, fence, label: string, target?: string) => {
    if (fence) return written;
    buttons.push(toButton(label.trim(), target?.trim(), buttons.length));
    return '';
  });
  const blocks = [...toSections(rest), ...toActionBlocks(buttons)];
  return blocks.length > 0 ? blocks : undefined;
}

/** Puts who has chosen what in the place of a message's suggested replies. Buttons that open a page stay. */
export function showChosenReply(
  blocks: readonly KnownBlock[],
  chosen: { userId: string; label: string },
): KnownBlock[] {
  const rest = blocks.flatMap((block): KnownBlock[] => {
    if (block.type !== 'actions') return [block];
    const elements = block.elements.filter(
      (element) => !('action_id' in element && element.action_id?.startsWith(replyActionId)),
    );
    return elements.length > 0 ? [{ ...block, elements }] : [];
  });
  const text = `<@${chosen.userId}>: ${escapeSlackText(chosen.label)}`;
  const verdict: ContextBlock = { type: 'context', elements: [{ type: 'mrkdwn', text }] };
  return [...rest, verdict];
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
    : { ...base, value: text.text };
}

function toActionBlocks(buttons: Button[]): ActionsBlock[] {
  const blocks: ActionsBlock[] = [];
  for (let index = 0; index < buttons.length; index += buttonsPerBlock) {
    blocks.push({ type: 'actions', elements: buttons.slice(index, index + buttonsPerBlock) });
  }
  return blocks;
}
