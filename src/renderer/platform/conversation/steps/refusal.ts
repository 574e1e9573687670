import { plainRefusal } from '#shared/chat-session/tool-denial.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** Returns what the user wrote when refusing a tool call, if anything. */
export function readRefusal(part: MessagePart): string | undefined {
  const { permission } = isToolPart(part) ? part : {};
  if (!permission || permission.approved || permission.isUnanswered) return undefined;
  return permission.message === plainRefusal ? undefined : permission.message?.trim();
}
