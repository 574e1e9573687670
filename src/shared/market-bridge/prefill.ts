import { removeHidden } from '#shared/hidden-characters.ts';
import { toTrimmedText } from '#shared/json.ts';

type PrefillResult = { ok: true; message: string } | { ok: false; error: 'INVALID_PARAMS' };

const invalid: PrefillResult = { ok: false, error: 'INVALID_PARAMS' };
/** A mention ends at "]", and its parts are separated by ":" or a line break. */
const forbiddenInMention = /[[\]:\r\n]/;

/** These would move what follows out of sight in the message box. */
const wideGap = /[^\S\n]{40,}/g;
const blankLines = /\n(?:[^\S\n]*\n){3,}/g;

/** Removes what would be read as a mention or hide a part of the text from a prompt that the user has not written. */
export function sanitizePrompt(value: unknown): string {
  if (typeof value !== 'string') return '';
  // A hidden character could lie within a mention.
  return removeHidden(value)
    .replaceAll(wideGap, ' ')
    .replaceAll(blankLines, '\n\n')
    .replaceAll('@[', '@ [')
    .trim();
}

/** Builds the text of a new task that uses a skill or a plugin. */
export function buildToIndexPrefill(params: {
  skillName?: unknown;
  pluginFolderName?: unknown;
  pluginDisplayName?: unknown;
  prompt?: unknown;
}): PrefillResult {
  const [skill, plugin] = [toTrimmedText(params.skillName), toTrimmedText(params.pluginFolderName)];
  const prompt = sanitizePrompt(params.prompt);
  if (skill && plugin) return invalid;
  if (!skill && !plugin) return prompt ? { ok: true, message: prompt } : invalid;
  const suffix = prompt && ` ${prompt}`;
  if (forbiddenInMention.test(skill || plugin)) return invalid;
  if (skill) return { ok: true, message: `@[skill:${skill}]${suffix}` };
  const label =
    toTrimmedText(params.pluginDisplayName)
      .replaceAll(/[[\]\r\n]/g, ' ')
      .trim() || plugin;
  return { ok: true, message: `@[plugin:${plugin}:${label}]${suffix}` };
}
