import type { InboundMention } from '../../framework/plugins/inbound-message.ts';
import { unescapeSlackText } from '../messages/mrkdwn.ts';

const userMention = /<@([A-Z0-9]+)(?:\|[^<>]*)?>/g;
const otherToken = /<([#!]?)([^<>|]*)(?:\|([^<>]*))?>/g;

interface ReadableText {
  text: string;
  mentions: InboundMention[];
}

/** Makes a message readable for the agent: mentions become names, and the bot's own name goes. */
export async function readMessageText(
  raw: string,
  botUserId: string,
  resolveName: (userId: string) => Promise<string>,
): Promise<ReadableText> {
  const ids = new Set(Array.from(raw.matchAll(userMention), ([, id]) => id!));
  const names = new Map<string, string>();
  for (const id of ids) if (id !== botUserId) names.set(id, await resolveName(id));
  const text = raw
    .replace(userMention, (_token, id: string) => (id === botUserId ? '' : `@${names.get(id)}`))
    .replace(otherToken, (_token, kind: string, target: string, label?: string) =>
      describeToken(kind, target, label),
    );
  const mentions = [...ids].map((id) =>
    id === botUserId ? { id, name: 'bot', isBot: true } : { id, name: names.get(id)! },
  );
  return { text: unescapeSlackText(text).trim(), mentions };
}

export function mentionsUser(raw: string, userId: string): boolean {
  return Array.from(raw.matchAll(userMention)).some(([, id]) => id === userId);
}

export function mentionsAnybody(raw: string): boolean {
  return raw.search(userMention) >= 0;
}

function describeToken(kind: string, target: string, label: string | undefined): string {
  if (kind === '#') return `#${label || target}`;
  if (kind === '!') return label || `@${target}`;
  return !label || target === label || target === `mailto:${label}`
    ? (label ?? target)
    : `${label} (${target})`;
}
