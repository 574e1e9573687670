import { editText } from '../../composer/edit-text.ts';

/** These scripts have no spaces between words. */
const unspaced =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\u3000-\u303F\uFF00-\uFFEF]/u;
const opening = /(?:^|\s)["'“‘]$|[\s([{@#/]$/u;
const closing = /^["']?(?:[\s.,;:!?)\]}”’]|$)/u;

function gapBetween(before: string, after: string): string {
  if (!before || !after || opening.test(before) || closing.test(after)) return '';
  return unspaced.test(before.slice(-1)) || unspaced.test(after.charAt(0)) ? '' : ' ';
}

/** Adds the spaces that dictated text needs between what stands before and after it. */
export function withSpaces(spoken: string, before: string, after = ''): string {
  return gapBetween(before, spoken) + spoken + gapBetween(spoken, after);
}

/** Replaces the selection by dictated text. Returns where the text begins. */
export function insertSpoken(
  field: HTMLTextAreaElement | HTMLInputElement,
  spoken: string,
): number {
  const { value } = field;
  const start = field.selectionStart ?? value.length;
  const end = field.selectionEnd ?? value.length;
  const text = withSpaces(spoken, value.slice(0, start), value.slice(end));
  editText(field, text, { start, end });
  return start + text.indexOf(spoken);
}
