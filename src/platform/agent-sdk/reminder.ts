import type { ToolContent } from './tools/tool.ts';

/** Marks text as coming from the host and not from the user. */
export function asReminder(text: string): string {
  return `<system-reminder>\n${text}\n</system-reminder>`;
}

/** Defuses reminder tags in tool output, so that a page or file cannot pose as the host. */
export function escapeReminderTags(content: ToolContent): ToolContent {
  const clean = (text: string): string => text.replaceAll(/<(\/?system-reminder)/gi, '< $1');
  if (typeof content === 'string') return clean(content);
  return content.map((block) =>
    block.type === 'text' ? { ...block, text: clean(block.text) } : block,
  );
}

/** Separates the user's own text from the reminders that the host has added. */
export function splitReminders(text: string): { reminders: string[]; said: string } {
  const reminder = /<system-reminder>[^]*?<\/system-reminder>/g;
  return { reminders: text.match(reminder) ?? [], said: text.replaceAll(reminder, '').trim() };
}
