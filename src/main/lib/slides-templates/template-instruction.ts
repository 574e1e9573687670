import path from 'node:path';
import { prepared } from '#main/lib/data/db/database.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { MentionHook } from '#main/lib/chat-sessions/environment/turn-prepare.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import { cutText } from '#shared/cut-text.ts';
import { presentationFile } from '#shared/slides-templates/records.ts';
import { parseJson } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  descriptionFile,
  ensureTemplatesRoot,
  findTemplateFile,
  readDescription,
  readDesign,
  readReferenceHtml,
  resolveTemplateDir,
  type TemplateEntry,
} from './template-folders.ts';

const maxSampleLength = 12_000;

function readAttachedFiles(parts: readonly MessagePart[]): string[] {
  return parts
    .flatMap((part) => (part.type === 'data-file' ? (part.data.filePath ?? []) : []))
    .filter((file) => [presentationFile, descriptionFile].includes(path.basename(file)));
}

/** Returns the template that the parts of a message attach, if there is one. */
async function findAttachedTemplate(
  parts: readonly MessagePart[],
): Promise<TemplateEntry | undefined> {
  for (const file of readAttachedFiles(parts).toReversed()) {
    const directory = path.dirname(file);
    const template = await resolveTemplateDir(path.basename(directory)).catch(() => null);
    if (template?.path === directory) return template;
  }
  return undefined;
}

/** Returns the name of the template that the user has chosen last in a conversation, or null. */
export async function findAppliedTemplate(subChatId: string): Promise<string | null> {
  assertSubChatIdentityAccess(subChatId);
  const rows = prepared<{ parts: string }>(
    `SELECT content AS parts FROM
       (SELECT ${partsSql} AS content, rowid AS position FROM messages
        WHERE sub_chat_id = $subChatId AND role = 'user')
     WHERE content LIKE '%template.pptx%' OR content LIKE '%TEMPLATE.md%'
     ORDER BY position DESC`,
  ).all({ subChatId });
  for (const { parts } of rows) {
    const template = await findAttachedTemplate(parseJson(parts) as MessagePart[]);
    if (template) return template.name;
  }
  return null;
}

/** Tells the agent how to use the slides template that a message attaches. */
export const remindOfSlidesTemplate: MentionHook = async ({ parts }) => {
  const template = await findAttachedTemplate(parts);
  if (!template) {
    const name = await findDeletedTemplate(parts);
    return name ? { reminderText: neutralizeHostTags(describeDeleted(name)) } : {};
  }
  const presentation = await findTemplateFile(template, presentationFile);
  const reminder = presentation
    ? describePresentation(template.name, JSON.stringify(presentation.path))
    : await describeSamples(template);
  return { reminderText: neutralizeHostTags(reminder) };
};

/** Returns the name of a template that the message attaches, although it has been deleted or renamed since. */
async function findDeletedTemplate(parts: readonly MessagePart[]): Promise<string | undefined> {
  const root = await ensureTemplatesRoot();
  return readAttachedFiles(parts)
    .map((file) => path.dirname(file))
    .filter((directory) => path.dirname(directory) === root)
    .map((directory) => path.basename(directory))
    .at(-1);
}

function describeDeleted(name: string): string {
  return `The user has chosen the slides template "${name}" for the presentations of this task, but it has been deleted or renamed. Say so and ask which template to use, before you make a presentation.`;
}

function describePresentation(name: string, file: string): string {
  return `The user has chosen the slides template "${name}" for the presentations of this task. Its design must stay.
- Use the pptx skill. First run its "read" on ${file} to see the layouts and the sample slides.
- Make the presentation with "edit ${file} --to <new name>.pptx" in the task's folder. Never change the template itself, and do not use "create", which has another design.
- Add slides with "duplicateSlide" where a sample slide fits, and otherwise with "addSlide" from a layout. Replace every sample text and figure, and delete the sample slides that are left.
- Put numbers into native charts: delete the sample chart, and "add" a new one in its place.`;
}

async function describeSamples(template: TemplateEntry): Promise<string> {
  const { colors, pages } = await readDesign(template);
  const sample = pages[0] && (await readReferenceHtml(template.name, pages[0]));
  return [
    `The user has chosen the slides template "${template.name}" for the presentations of this task. Follow its design.`,
    colors.size > 0 && `Colours: ${Array.from(colors, (color) => color.join(' ')).join(', ')}`,
    cutText(await readDescription(template), maxSampleLength),
    sample && `A sample slide as HTML:\n${cutText(sample, maxSampleLength)}`,
  ]
    .filter(Boolean)
    .join('\n');
}
