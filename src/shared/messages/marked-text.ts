/**
 * Replaces each stretch of a text from a start mark to the next end mark, by default with nothing. A pattern such as
 * `/<a>[^]*?<\/a>/g` searches the whole rest for each start mark without an end, which takes minutes in a text from outside
 * that repeats one.
 */
export function replaceMarkedText(
  text: string,
  start: string,
  end: string,
  replace: (marked: string) => string = () => '',
): string {
  let replaced = '';
  let position = 0;
  for (;;) {
    const first = text.indexOf(start, position);
    const last = first < 0 ? -1 : text.indexOf(end, first + start.length);
    if (last < 0) return replaced + text.slice(position);
    replaced += text.slice(position, first);
    position = last + end.length;
    replaced += replace(text.slice(first, position));
  }
}

/** Separates a text from the reminders that the host or the agent SDK has added. */
export function takeReminders(text: string): { reminders: string[]; rest: string } {
  const reminders: string[] = [];
  const rest = replaceMarkedText(text, '<system-reminder>', '</system-reminder>', (reminder) => {
    reminders.push(reminder);
    return '';
  });
  return { reminders, rest };
}
