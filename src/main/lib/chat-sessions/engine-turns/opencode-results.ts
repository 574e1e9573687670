import { describePlace } from '#platform/agent-sdk/session/output-store.ts';
import { cutText } from '#shared/cut-text.ts';

/**
 * OpenCode cuts a result of more than 2000 lines or 51,200 bytes, and refers the model to a file that our tools may not
 * read. These limits leave room for what follows the text, such as a steered message.
 */
const maxLines = 1900;
const maxBytes = 46_000;
const maxBytesPerCharacter = 3;

/** Returns the text, or else the beginning that OpenCode passes on, with a note on how to read the rest. */
export async function fitForOpenCode(
  text: string,
  { hasLineNumbers, store }: { hasLineNumbers: boolean; store: () => Promise<string | undefined> },
): Promise<string> {
  const lines = text.split('\n');
  let free = maxBytes;
  const end = lines.findIndex((line, index) => {
    const size = Buffer.byteLength(line) + 1;
    if (index === maxLines || size > free) return true;
    free -= size;
    return false;
  });
  const next = lines[end];
  if (next === undefined) return text;
  const shown = lines.slice(0, end);
  const [number] = (hasLineNumbers && /^\d+(?=\t)/.exec(next)) || [];
  if (number) shown.push(`[The file goes on. Read more with offset ${number}]`);
  else {
    shown.push(cutText(next, Math.floor(free / maxBytesPerCharacter)));
    const file = await store();
    const part = file ? 'All of it' : 'The rest';
    shown.push(`[The result goes on. ${part} is ${describePlace(file)}]`);
  }
  return shown.join('\n');
}
