/**
 * Replaces a range of the field's text as typing does, so that the user can undo it. The field then has the focus, with
 * the cursor after the new text.
 */
export function editText(
  field: HTMLTextAreaElement | HTMLInputElement,
  text: string,
  { start, end }: { start: number; end: number },
): void {
  field.focus();
  field.setSelectionRange(start, end);
  // Setting the value would end the browser's history of changes, and there is no newer command that keeps it.
  // oxlint-disable-next-line typescript/no-deprecated
  document.execCommand(text ? 'insertText' : 'delete', false, text);
}

/** Adds a word at the end of the field's text as typing does. */
export function appendWord(field: HTMLTextAreaElement | HTMLInputElement, word: string): void {
  const separator = /\S$/.test(field.value) ? ' ' : '';
  const end = field.value.length;
  editText(field, separator + word, { start: end, end });
}
