import { takeReminders } from '#shared/messages/marked-text.ts';
import type { ToolContent } from './tools/tool.ts';

/** Marks text as coming from the host and not from the user. Names and paths in it cannot end the mark early. */
export function asReminder(text: string): string {
  return `<system-reminder>\n${defuse(text)}\n</system-reminder>`;
}

/**
 * Defuses reminder tags in outside text, such as tool output, so that a page or file cannot pose as the host. Other
 * tags stay as they are: the system prompt gives them no authority, and the agent needs a file's exact text.
 */
export function escapeReminderTags(content: string): string;
export function escapeReminderTags(content: ToolContent): ToolContent;
export function escapeReminderTags(content: ToolContent): ToolContent {
  if (typeof content === 'string') return defuse(content);
  return content.map((block) =>
    block.type === 'text' ? { ...block, text: defuse(block.text) } : block,
  );
}

/** Does the same for all texts of a JSON value, such as the description of a tool. */
export function escapeReminderTagsIn<Value extends object>(value: Value): Value {
  return JSON.parse(defuse(JSON.stringify(value))) as Value;
}

/** Undoes `escapeReminderTags` in text that the model has copied from a result into a file. */
export function restoreReminderTags(text: string): string {
  return text.replaceAll(/< (\s*(?:\/\s*)?system-reminder)/gi, '<$1');
}

function defuse(text: string): string {
  return text.replaceAll(/<(\s*(?:\/\s*)?system-reminder)/gi, '< $1');
}

/** Separates the user's own text from the reminders that the host has added. */
export function splitReminders(text: string): { reminders: string[]; said: string } {
  const { reminders, rest } = takeReminders(text);
  return { reminders, said: rest.trim() };
}
