const maxBytes = 64 * 1024;
/** A shell would do something with these that is not done here. */
const refused = /[`$;|&<>()#~{}[\]*?\s]/;
const droppedRedirect = /^2>(?:\s*\/dev\/null|&\s*1)(?=$|[ \t])/;

/**
 * Returns the words of one command as a shell would pass them on. Returns undefined if the text is no plain command: the
 * only shell features are quotes, one `2>/dev/null` or `2>&1`, and a pipe, whose other side is left out.
 */
export function parseKpwLiteralCommand(text: string): string[] | undefined {
  if (text === '' || Buffer.byteLength(text) > maxBytes || /[\0\r\n]/.test(text)) return undefined;
  const words: string[] = [];
  let word = '';
  // Two quotes make a word without characters.
  let hasWord = false;
  let quote = '';
  let hasRedirect = false;
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!;
    if (quote === "'") {
      if (character === quote) quote = '';
      else word += character;
    } else if (character === '\\') {
      index += 1;
      const next = text[index];
      if (next === undefined) return undefined;
      const isKept = quote === '"' && !'"\\$`'.includes(next);
      word += isKept ? character + next : next;
      hasWord = true;
    } else if (quote === '"') {
      if (character === '$' || character === '`') return undefined;
      if (character === quote) quote = '';
      else word += character;
    } else if (character === "'" || character === '"') {
      quote = character;
      hasWord = true;
    } else if (character === ' ' || character === '\t') {
      if (hasWord) words.push(word);
      word = '';
      hasWord = false;
    } else if (!hasWord && text.startsWith('2>', index)) {
      const [redirect] = droppedRedirect.exec(text.slice(index)) ?? [];
      if (redirect === undefined || hasRedirect) return undefined;
      hasRedirect = true;
      index += redirect.length - 1;
    } else if (character === '|' && text[index + 1] !== '|') {
      break;
    } else if (refused.test(character)) {
      return undefined;
    } else {
      word += character;
      hasWord = true;
    }
  }
  if (quote) return undefined;
  if (hasWord) words.push(word);
  return words[0] ? words : undefined;
}
