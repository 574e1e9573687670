import type { ToolContent } from './tools/tool.ts';

/** Words of the host to the model, which no person wrote. */
export function asReminder(text: string): string {
  return `<system-reminder>\n${text}\n</system-reminder>`;
}

/** Only the host has that voice: a page or a file that imitates it is text like any other. */
export function withoutReminders(content: ToolContent): ToolContent {
  const clean = (text: string): string => text.replaceAll(/<(\/?system-reminder)/gi, '< $1');
  if (typeof content === 'string') return clean(content);
  return content.map((block) =>
    block.type === 'text' ? { ...block, text: clean(block.text) } : block,
  );
}

/** What the person wrote, without the reminders that the host has put before it. */
export function splitReminders(text: string): { reminders: string[]; said: string } {
  const reminder = /<system-reminder>[^]*?<\/system-reminder>/g;
  return { reminders: text.match(reminder) ?? [], said: text.replaceAll(reminder, '').trim() };
}
